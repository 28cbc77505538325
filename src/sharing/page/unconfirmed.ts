// Shares that the service was asked for and has not confirmed. It may have made one all the same, and then the other person
// has a chat that nobody here could withdraw. A second try goes under the first one's name, and makes no second share.
import { randomHex } from '../../base/ids.ts';
import { parseJson, recordOf, textOf } from '../../base/json.ts';
import { readStored, writeStored } from '../../base/storage.ts';
import { isSameAddress } from '../addresses.ts';
import { heard, oneAtATime } from '../answers.ts';
import { waits } from '../waits.ts';
import { outside } from './outside.ts';

interface Attempt {
  convId: string;
  email: string;
  /** The user's own address then. */
  account: string;
  at: number;
}

const KEY = 'sharesUnconfirmed';

/** The attempts by the name under which the service was asked. */
const attempts = () =>
  new Map(Object.entries(recordOf(parseJson(readStored(outside.storage, KEY))) as Record<string, Attempt>));

const store = (all: Map<string, Attempt>) =>
  writeStored(outside.storage, KEY, all.size > 0 ? JSON.stringify(Object.fromEntries(all)) : null);

/**
 * Whether the attempt is to be taken back. From then on its name is for that alone: a new try under it would be taken
 * back, too. A time to come was read from a wrong clock.
 */
const isOld = ({ at }: Attempt) => Math.abs(outside.clock.now() - at) > waits.unconfirmed;

/** Notes an attempt, and answers the name to ask under; nothing when page storage has no room for it. */
export function noteAttempt(attempt: Omit<Attempt, 'at'>): string | undefined {
  const all = attempts();
  const isSame = ({ convId, email, account }: Attempt) =>
    convId === attempt.convId && isSameAddress(email, attempt.email) && isSameAddress(account, attempt.account);
  const [opId = randomHex(16)] = [...all].find(([, earlier]) => isSame(earlier) && !isOld(earlier)) ?? [];
  all.set(opId, { ...attempt, at: outside.clock.now() });
  return store(all) ? opId : undefined;
}

/** Forgets an attempt once it is known what has become of it. */
export function forgetAttempt(opId: string): void {
  const all = attempts();
  if (all.delete(opId)) store(all);
}

/**
 * Whether a refusal leaves open what was made. A mere status may come from whatever stands before the service, and says
 * nothing of what an earlier try has made.
 */
export const isUncertain = (error = '') => /^(?:http_|busy$)/.test(error);

/** Withdraws what an attempt may have made. Rejects when the service gives no answer. */
export async function takeBack(opId: string, email: string): Promise<void> {
  const { api, book } = outside;
  // Its first answer comes again. If it has made nothing so far, nothing is in what it makes now.
  const made = await heard(api.shareCreate(email, '', [], null, opId));
  if (!made.ok && isUncertain(made.error)) return;
  const shareId = made.ok ? textOf(made.shareId) : '';
  // The page ended right after it was confirmed.
  const isKnown = book.all().some(([, record]) => record.shareId === shareId);
  if (shareId && !isKnown) {
    const ended = await heard(api.shareRevoke(shareId));
    if (!ended.ok && ended.error !== 'not_found') return;
  }
  forgetAttempt(opId);
}

/**
 * Takes back what was never confirmed. Not at once: the user may try again, and the other person would get the chat
 * twice.
 */
export const takeBackUnconfirmed = oneAtATime(async () => {
  const left = [...attempts()].filter(([, attempt]) => isOld(attempt));
  if (left.length === 0) return;
  const { missing, email: account } = await outside.api.shareService();
  if (missing) return;
  for (const [opId, attempt] of left) if (isSameAddress(attempt.account, account)) await takeBack(opId, attempt.email);
});
