import { attemptAsync } from '../../../base/answer.ts';
import { sha256OfText } from '../../../base/sha256.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { breachInWords } from '../../../outcome/checks/rules.ts';
import type { TurnCompletion } from '../../../outcome/completion.ts';
import type { ReplyTurn, Verdict } from '../../../outcome/reply-outcome.ts';
import { deliveryScopes } from '../../../outcome/scopes.ts';
import type { RanTurn } from '../../records.ts';
import type { RunnerPorts } from '../ports.ts';

/** A reply on its way into the chat, with what its steps have found out so far. */
export interface Reply extends ReplyTurn {
  readonly answer: RanTurn;
  readonly completion: TurnCompletion;
  /** The reply without its directives, or what the chat says for them alone. Empty when `saysNothing`. */
  readonly text: string;
  /** Neither the reply, its directives nor the units of its task that are stored already answer anything. */
  readonly saysNothing: boolean;
  /** Its agent goes on in a turn of its own, with the chat that it has asked to read. So nothing is over yet. */
  readonly readsOn: boolean;
  /** What its directives did, each once. */
  readonly appActions: readonly string[];
  /** What is told of its directives that an earlier reply had carried out, or may have. */
  readonly repeats: readonly string[];
  /** The summary for its done line. */
  readonly summary: string;
  /** A report of it moved the chat's long plan. */
  readonly hasReported: boolean;
  /** The work is complete, and the reply says so. */
  readonly isCredibleEnd: boolean;
}

export interface JudgedReply extends Reply {
  readonly verdict: Verdict;
  /** Counted work is left, but some was done. */
  readonly hasAdvanced: boolean;
}

/** The reply keeps its done line, and may complete something. */
export const isHonest = ({ verdict }: JudgedReply) => verdict.ok || verdict.styleOnly;

/** What the user reads below a reply that does not count. */
export const warningOf = ({ issues: [issue = ''], styleOnly }: Verdict) =>
  styleOnly ? breachInWords(issue) : `unverified — ${issue}`;

/**
 * Whether the last thing that the agent tried was refused to it. One whose reply was sent back may have tried nothing
 * since: then the note that it answers knows.
 */
export function wasRefusedLast({ host, answer }: Reply): boolean {
  const answered = host.history().findLast(({ role }) => role === 'user');
  return answer.refusedLast === true || (answer.actions.length === 0 && answered?._refusedLast === true);
}

/** What the running turn has to deliver. */
export const scopesOf = ({ panel }: ChatHost) => deliveryScopes(panel._turnTaskUsers, panel._turnTaskCards);

/** Tells the engine how the reply was stored, so that the agent's session is not sent its own words again. */
export function reportStored(
  { api }: Pick<RunnerPorts, 'api'>,
  { chatKey, reqId }: JudgedReply,
  { content }: ChatMessage,
): void {
  if (chatKey) void attemptAsync(() => api.replyStored(chatKey, sha256OfText(content), reqId));
}
