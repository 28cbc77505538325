// From whatever the page sent to a turn that the later stages can rely on.
import { attempt } from '../../../base/answer.ts';
import { type Fields, recordsOf, textOf } from '../../../base/json.ts';
import type { Invokes } from '../../../bridge/channels.ts';
import type { Handler } from '../../../bridge/main/registry.ts';
import { UNKNOWN_HISTORY } from '../../../conversations/record/history-changes.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { ProgressEvent } from '../../records.ts';
import { taskOf } from '../../transcript.ts';
import type { Turn } from '../turn.ts';
import type { EntryPorts } from './ports.ts';

type Send = Handler<Invokes['chat:send']>;

/** Completes the messages of a request before anything of its turn begins. */
export function withAllMessages(send: Send, messagesSince: EntryPorts['messagesSince']): Send {
  return (request) => {
    if (!request?.changes) return send(request);
    const { changes, ...rest } = request;
    const messages = messagesSince(textOf(rest.convId), changes);
    return messages ? send({ ...rest, messages }) : { ok: false, error: UNKNOWN_HISTORY };
  };
}

/** Whether others may read the reply. Who does not tell, as a loop or another program, can only have received the chat. */
const mayBeShared = ({ isShared, messages }: Fields) =>
  isShared === undefined ? recordsOf(messages).some(({ _shared }) => _shared) : isShared !== false;

const givenText = (value: unknown) => textOf(value) || undefined;

export function turnFrom(request: Fields, tell: (event: ProgressEvent) => void): Turn {
  const reqId = givenText(request.reqId);
  return {
    reqId,
    messages: recordsOf(request.messages) as unknown as ChatMessage[],
    tasks: Array.isArray(request.tasks) ? request.tasks.map(textOf).filter(Boolean) : undefined,
    cwd: givenText(request.cwd),
    mode: request.mode === 'manager' ? 'manager' : undefined,
    ctx: givenText(request.ctx),
    model: givenText(request.model),
    convId: givenText(request.convId),
    ctxTail: givenText(request.ctxTail),
    isShared: mayBeShared(request),
    // An odd value errs towards not writing.
    readOnly: request.readOnly === 'soft' ? 'soft' : Boolean(request.readOnly),
    modelPinned: Boolean(request.modelPinned),
    onProgress: (progress) => attempt(() => tell({ ...progress, reqId: reqId ?? '' })),
  };
}

export const isOfPass = ({ convId }: Pick<Turn, 'convId'>): boolean => convId?.startsWith('loop:') === true;

/**
 * Whether it works for a pass, whose loop asks for it again until it has an answer. Its planner and its reviewers change
 * nothing, and begin anew.
 */
export const worksForPass = (turn: Pick<Turn, 'convId'>): boolean =>
  isOfPass(turn) && !/_(?:plan|rev\d)$/.test(turn.convId ?? '');

/** Whether nobody sits waiting for the turn, as for a loop's or that of a card of the board. */
export function isBackground(turn: Turn): boolean {
  return isOfPass(turn) || turn.convId === '__zuv_loops__' || Boolean(taskOf(turn.messages)?.kbCard);
}
