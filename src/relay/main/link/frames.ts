import type { Fields } from '../../../base/json.ts';
import { DECISION, INVOKE, SEND } from '../../records.ts';

const ID_MAX = 100;

/** What the engine does itself, without the main process. */
const OWN_CALLS: ReadonlySet<string> = new Set(['files:op', 'attach:from-mac'] satisfies OwnChannel[]);

export type OwnChannel = 'files:op' | 'attach:from-mac';

/** Each kind with the fields that its frames are sure to have. */
export interface Kinds {
  ack: { id: string };
  ping: { id: string };
  reconcile: { ids: unknown[] };
  own: { id: string; ch: OwnChannel; args: unknown[] };
  call: { id: string; ch: string; args: unknown[] };
  send: { ch: string; args: unknown[]; sid?: unknown };
  refused: { id: string; ch?: unknown };
}

export type Kind = keyof Kinds;

const isText = (value: unknown): value is string => typeof value === 'string';

const isCall = ({ t, id, args }: Fields) => t === 'invoke' && isText(id) && id.length <= ID_MAX && Array.isArray(args);

const isOneOf = (channels: ReadonlySet<string>, ch: unknown) => isText(ch) && channels.has(ch);

/** The first row that fits decides. */
const KINDS: [Kind, fits: (frame: Fields) => boolean][] = [
  ['ack', ({ t, id }) => t === 'ack' && isText(id)],
  ['ping', ({ t, id }) => t === 'ping' && isText(id)],
  ['reconcile', ({ t, ids }) => t === 'reconcile' && Array.isArray(ids)],
  ['own', (frame) => isCall(frame) && isOneOf(OWN_CALLS, frame.ch)],
  ['call', (frame) => isCall(frame) && isOneOf(INVOKE, frame.ch)],
  [
    'send',
    ({ t, ch, args }) => t === 'send' && Array.isArray(args) && isText(ch) && (SEND.has(ch) || DECISION.test(ch)),
  ],
  ['refused', ({ t, id }) => t === 'invoke' && isText(id)],
];

/** Hands a frame to the function for its kind. One of no kind is ignored. */
export function serveFrame(frame: Fields, serve: { [K in Kind]: (frame: Kinds[K]) => void }): void {
  const kind = KINDS.find(([, fits]) => fits(frame))?.[0];
  if (kind) (serve[kind] as (frame: Fields) => void)(frame);
}
