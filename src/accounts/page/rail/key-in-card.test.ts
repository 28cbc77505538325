/*
 * Runs the key mover against a real board session with a fake clock and a mocked settings call.
 * The helper puts the content under test into a card and returns handles to page, clock, mocks and
 * disk. Each test then calls the mover and advances the clock, since sending the key and retrying
 * the erasure happen later.
 */
import { expect, test, vi } from 'vitest';
import { boardFolder } from '../../../../test/board-session.ts';
import { createKeyMove } from './key-in-card.ts';

/**
 * Twenty characters follow the prefix, the fewest that the pattern accepts.
 */
const KEY = `zuv_${'a1'.repeat(10)}`;
const ERASED = '<p>Mi clave: [clave de suscripciones guardada de forma cifrada].</p>';

function open(content: string) {
  const { clock, folder, openPage } = boardFolder();
  const page = openPage();
  const [untitled, card] = page.add(['', ' Instrucciones ']);
  if (!untitled || !card) throw new Error('No card was made.');
  // As another program may write it.
  Reflect.deleteProperty(untitled, 'title');
  card.content = content;
  page.session.saveKanban();
  const subscriptionsSetKey = vi.fn(async (_key: string) => ({ ok: true }) as never);
  const onMoved = vi.fn();
  const moveKey = createKeyMove({ api: { subscriptionsSetKey }, clock, board: page.session, onMoved });
  // Names the files whose text still holds the key, so an empty list means that the disk is rid of
  // it.
  const leftOnDisk = () => folder.names().filter((name) => folder.text(name).includes(KEY));
  return { clock, page, card, subscriptionsSetKey, onMoved, moveKey, leftOnDisk };
}

test('a key on the board goes into the settings, and leaves board, undo steps and disk', async () => {
  const { clock, page, card, subscriptionsSetKey, onMoved, moveKey, leftOnDisk } = open(`<p>Mi clave: ${KEY}.</p>`);
  await clock.advance(1_000);
  page.rename(' Instrucciones ', 'INSTRUCCIONES');
  await clock.advance(1_000);
  expect(page.state.kbUndo.join()).toContain(KEY);
  // Redaction rewrites the undo steps in place, so their number must stay the same.
  const steps = page.state.kbUndo.length;

  // The disk refuses the first write.
  page.main.hasRoot = false;
  moveKey();
  // The second call finds the first under way and returns, so the key is sent once.
  moveKey();
  await clock.advance(0);
  expect([subscriptionsSetKey.mock.calls, onMoved.mock.calls.length]).toEqual([[[KEY]], 0]);
  page.main.hasRoot = true;
  await clock.advance(2_000);
  expect(card.content).toBe(ERASED);
  expect([JSON.stringify(page.state), leftOnDisk()]).toEqual([expect.not.stringContaining(KEY), []]);
  expect([page.state.kbUndo.length, onMoved.mock.calls.length]).toEqual([steps, 1]);
});

test('a key that the service refuses stays on the board, and is tried again', async () => {
  const { clock, card, subscriptionsSetKey, moveKey } = open(`Clave ${KEY}`);
  subscriptionsSetKey.mockResolvedValueOnce({ ok: false, error: 'x' } as never);
  moveKey();
  await clock.advance(0);
  expect(card.content).toContain(KEY);
  moveKey();
  await clock.advance(0);
  expect(card.content).not.toContain(KEY);
});

// The hyphen would be the twentieth character, but no word boundary follows it, and 19 are too
// few. In the other, no boundary precedes the prefix.
test.each([
  ['too short a key', `zuv_${'a'.repeat(19)}-`],
  ['a longer word', `x${KEY}`],
])('%s is none', async (_, content) => {
  const { subscriptionsSetKey, moveKey } = open(content);
  moveKey();
  expect(subscriptionsSetKey).not.toHaveBeenCalled();
});
