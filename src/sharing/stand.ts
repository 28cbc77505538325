import { recordOf, recordsOf, textOf } from '../base/json.ts';

/** Tells one state of a shared chat at the service from another, without its texts. */
export function standOf(answer: object): string {
  const { rev, title, members, messages } = recordOf(answer);
  const ids = recordsOf(messages).map(({ _mid }) => textOf(_mid));
  return JSON.stringify([rev, title, members, ids.length, ids[0], ids.at(-1)]);
}
