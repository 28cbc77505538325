import { randomHex } from '../../base/ids.ts';
import { recordOf } from '../../base/json.ts';
import { changesIn } from '../../base/text-changes.ts';
import type { Api } from '../../bridge/api.ts';
import type { BoardSaveRequest } from '../channels.ts';
import { type NamedSave, UNKNOWN_TEXT } from '../named-save.ts';
import type { SessionPorts } from '../session/ports.ts';

const LONG = 2 ** 18;
const encoder = new TextEncoder();

const isLong = (value: unknown): value is string => typeof value === 'string' && value.length > LONG;

/**
 * Makes bytes of a long text. The main process hands them to the store as they are. A text it would have to copy, and
 * stand still meanwhile.
 */
const inBytes = <T>(value: T) => (isLong(value) ? encoder.encode(value) : value);

const isUnknown = (answer: unknown) => recordOf(answer).error === UNKNOWN_TEXT;

export function storeOver(api: Api): Required<SessionPorts['api']> {
  /** The last long text that was sent. The store has it, unless it was lost on the way or the store began anew. */
  let sent: { name: string; text: string } | undefined;

  function inShort(request: BoardSaveRequest): NamedSave {
    const { value } = request;
    if (!isLong(value)) return request;
    const known = sent;
    sent = { name: randomHex(8), text: value };
    const named = { ...request, textName: sent.name };
    if (!known) return { ...named, value: inBytes(value) };
    return { ...named, value: '', changes: { since: known.name, parts: changesIn(value, known.text) } };
  }

  function inFull(request: BoardSaveRequest): NamedSave {
    sent = undefined;
    return inShort(request);
  }

  return {
    kbLoadSync: () => api.kbLoadSync(),
    async kbSave(request) {
      const answer = await api.kbSave(inShort(request));
      return isUnknown(answer) ? api.kbSave(inFull(request)) : answer;
    },
    kbSaveSync(request) {
      const answer = api.kbSaveSync(inShort(request));
      return isUnknown(answer) ? api.kbSaveSync(inFull(request)) : answer;
    },
    kbNews: (base) => api.kbNews(base),
    kbRecuerdoSave: (photo) => api.kbRecuerdoSave({ ...photo, json: inBytes(photo.json) }),
    kbRecuerdoLoad: () => api.kbRecuerdoLoad(),
  };
}
