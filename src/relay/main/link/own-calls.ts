// What the engine does for the web server without the main process: the file explorer, and copies from the user's Mac.
import { attemptAsync } from '../../../base/answer.ts';
import { recordOf, textOf } from '../../../base/json.ts';
import { NOT_COPIED, refused, TOO_MANY } from '../mac/attachments/answers.ts';
import type { Kinds, OwnChannel } from './frames.ts';

const MAC_IDS_MAX = 256;
/** In characters. A longer read is not kept for the web server: it can be repeated. */
const LONGEST_HELD_READ = 262_144;

export interface OwnWork {
  /** Does one operation of the file explorer. Never fails. */
  filesEnHilo(request: unknown): Promise<unknown>;
  /** Adds to a listing the sizes of its folders. */
  pon(request: unknown, answer: unknown): unknown;
  /** Copies a file of the user's Mac among the attachments. */
  traeDelMac(path: unknown): Promise<unknown>;
}

export interface OwnCalls {
  /** Carries out a call, unless it runs already. `answered` says whether the result must be held. */
  run(call: Kinds['own']): void;
}

export function createOwnCalls(
  work: OwnWork,
  answered: (id: string, text: string, options: { isHeld: boolean }) => void,
): OwnCalls {
  const filesVuelo = new Map<string, OwnChannel>();

  async function explore(request: unknown): Promise<unknown> {
    const answer = await work.filesEnHilo(request);
    return (await attemptAsync(() => work.pon(request, answer))) ?? answer;
  }

  return {
    async run({ id, ch, args }) {
      if (filesVuelo.has(id)) return;
      const answer = (value: unknown, isHeld: boolean) =>
        answered(id, JSON.stringify({ t: 'result', id, ok: true, value }), { isHeld });
      const isOfMac = ch === 'attach:from-mac';
      const copies = [...filesVuelo.values()].filter((other) => other === 'attach:from-mac');
      if (isOfMac && copies.length >= MAC_IDS_MAX) return answer(TOO_MANY, false);
      filesVuelo.set(id, ch);
      const value = isOfMac
        ? ((await attemptAsync(() => work.traeDelMac(args[0]))) ?? refused(NOT_COPIED))
        : await explore(args[0]);
      filesVuelo.delete(id);
      answer(value, isOfMac || textOf(recordOf(value).b64).length <= LONGEST_HELD_READ);
    },
  };
}
