// Which of this page's boards another writer's began with. An answer may be late, or lost, so the last one that the disk
// confirmed may be older than that; and what this page sent itself must never count as another writer's change.
import { attempt } from '../../../base/answer.ts';
import { recordOf, recordsOf } from '../../../base/json.ts';

/** The text of each card. */
function cardsOf(document: unknown): Map<string, string> {
  const boards = recordsOf(recordOf(document).boards);
  return new Map(
    boards.flatMap(({ cards }) => Object.entries(recordOf(cards)).map(([id, card]) => [id, JSON.stringify(card)])),
  );
}

const parsed = (text: string) => cardsOf(attempt(() => JSON.parse(text)));

/** The board with which `theirs` began. `sent` holds whole boards, the oldest first. */
export function commonGround(confirmed: string | null, sent: readonly string[], theirs: object): string | null {
  if (sent.length === 0) return confirmed;
  const there = cardsOf(theirs);
  let ground = confirmed;
  let before = confirmed === null ? null : parsed(confirmed);

  function hasLanded(own: Map<string, string>): boolean {
    // Nobody knows what is new in it, so a card that is there may have been there long before.
    if (!before) return [...own].every(([id, card]) => there.get(id) === card);
    const former = before;
    const changed = [...new Set([...own.keys(), ...former.keys()])].filter((id) => own.get(id) !== former.get(id));
    return (
      changed.some((id) => there.get(id) === own.get(id)) && changed.every((id) => there.get(id) !== former.get(id))
    );
  }

  for (const text of sent) {
    const own = parsed(text);
    if (hasLanded(own)) [ground, before] = [text, own];
  }
  return ground;
}
