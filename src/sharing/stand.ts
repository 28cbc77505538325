import { recordOf, recordsOf, textOf } from '../base/json.ts';
import { sha256OfText } from '../base/sha256.ts';

/** How much of a stand is told apart. Each new one has a revision of its own, which comes first. */
const TOLD_APART = 10_000;

/** Tells one state of a shared chat at the service from another. Page storage keeps it, so it is short, whatever others sent. */
export function standOf(answer: object): string {
  const { rev, title, members, messages } = recordOf(answer);
  const ids = recordsOf(messages).map(({ _mid }) => textOf(_mid));
  return sha256OfText(JSON.stringify([rev, ids.length, members, title, ids[0], ids.at(-1)]).slice(0, TOLD_APART));
}
