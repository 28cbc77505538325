/*
 * Drives the rows and the half view in a real page by mouse, keyboard and window size, then
 * compares the order of the panels, their weights and what was stored. Each test starts with
 * openChats, which gives a panel the same letter as chat id and element id, so selectors such as
 * "#a" and the text from structure speak of the same panel. The steps within a test build on each
 * other: later expectations include the moves and sizes of earlier ones.
 */
import { expect, test } from 'vitest';
import { type ChatPage, chatPages } from '../../../../test/chat-page.ts';

const open = chatPages();

/** Panels that hold the chats a, b, c… */
async function openChats(panels: number, stored?: Record<string, string>): Promise<ChatPage> {
  const opened = await open({ panels, stored });
  await opened.inside.evaluate(({ conversations: { chatState } }) => {
    // Panels added after this have no letter and appear as "+" in structure. The string has nine
    // letters, so a tenth panel would get an empty id.
    for (const [index, panel] of chatState.panels.entries()) panel.convId = panel.el.id = 'abcdefghi'.charAt(index);
  });
  return opened;
}

/** The host as text: "a|b/c|d" for rows, "a:b-c" for halves. */
const structure = ({ page }: ChatPage) =>
  page.$$eval('#panels :is(.panel, .rz, .hv-split, .hv-hsplit)', (parts) => {
    const signs: Record<string, string> = { 'rz rz-col': '|', 'rz rz-row': '/', 'hv-split': ':', 'hv-hsplit': '-' };
    return parts.map(({ id, className }) => signs[className] ?? (id || '+')).join('');
  });

/** The row weights, then those of each row's panels. */
const weights = ({ inside }: ChatPage) =>
  inside.evaluate(({ conversations: { gridState } }) =>
    [gridState.rowFr, ...gridState.colFrByRow].map((list) => list.map((weight) => +weight.toFixed(2))).join(' '),
  );

const storedHalf = ({ inside }: ChatPage) =>
  inside.evaluate(({ context }) => JSON.parse(context.storage.getItem('halfView:w1') ?? 'null'));

const savedSpace = ({ inside }: ChatPage) => inside.evaluate(({ workspaces }) => workspaces.activeWs());

const widthOf = async ({ page }: ChatPage, selector: string) => (await page.locator(selector).boundingBox())?.width;

/**
 * Presses at the centre of the first match and moves by dx and dy pixels. With release false the
 * button stays down, which leaves the drag in progress for the next step.
 */
async function drag({ page }: ChatPage, selector: string, dx: number, dy: number, release = true): Promise<void> {
  const box = await page.locator(selector).first().boundingBox();
  if (!box) throw new Error(`Nothing to drag at ${selector}.`);
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + dx, y + dy, { steps: 3 });
  if (release) await page.mouse.up();
}

const halfOn = ({ inside }: ChatPage, index: number, on = true) =>
  inside.evaluate(
    ({ conversations: { setHalfView, chatState } }, { index, on }) => {
      const panel = chatState.panels[index];
      if (panel) setHalfView(panel, on);
    },
    { index, on },
  );

test('dividers and corners move their own boundaries, and each shape gets its sizes back', async () => {
  const chat = await openChats(4);
  const { page, inside, api } = chat;
  expect(await structure(chat)).toBe('a|b/c|d');
  // The top left corner of the first panel touches no boundary, so nothing changes. Its bottom
  // right corner moves two at once: 100 px add 0.2 to a column weight, a tenth of the row's sum of
  // 2, while the second row keeps 1,1.
  await drag(chat, '#a .tl', 100, 100);
  expect(await weights(chat)).toBe('1,1 1,1 1,1');
  await drag(chat, '#a .br', 100, -131);
  expect(await weights(chat)).toBe('0.6,1.4 1.2,0.8 1,1');
  // About 1000 px stand for a sum of 2, so 490 px would leave c only 0.02. It stops at 0.18, some
  // 90 px, and d takes the rest. The arrow key then adds 0.05 to the first row's boundary.
  await drag(chat, '.rz-col[data-row="1"]', -490, 0);
  await page.locator('.rz-col').first().press('ArrowRight');
  const tuned = '0.6,1.4 1.25,0.75 0.18,1.82';
  expect(await weights(chat)).toBe(tuned);
  expect(await widthOf(chat, '#c')).toBeLessThan(100);

  // A fifth panel makes rows of three and two, which start even. Back at four panels, the tuned
  // weights of the two by two shape must return.
  await api.emit('onNewPanel');
  expect(await weights(chat)).toBe('1,1 1,1,1 1,1');
  await inside.evaluate(({ conversations: { discardPanel, relayout, chatState } }) => {
    for (const panel of chatState.panels.slice(4)) discardPanel(panel);
    relayout();
  });
  expect(await weights(chat)).toBe(tuned);

  await api.emit('onResetSizes');
  expect((await savedSpace(chat))?.grids?.['2x2']?.rowFr).toEqual([1, 1]);
  expect(await widthOf(chat, '#c')).toBe(await widthOf(chat, '#d'));
});

test('a drag whose release the page never saw ends at the next move', async () => {
  const chat = await openChats(2);
  await drag(chat, '.rz-col', 100, 0, false);
  // An event with no button held tells the page that the drag is over. The real move to x 100
  // would pull the boundary far left if the drag still ran, yet the weight stays at the 1.2 that
  // the first 100 px gave.
  await chat.page.dispatchEvent('body', 'mousemove', { buttons: 0, clientX: 900 });
  await chat.page.mouse.move(100, 300);
  expect(await weights(chat)).toBe('1 1.2,0.8');
  expect((await savedSpace(chat))?.grid?.colFrByRow[0]?.[0]).toBeCloseTo(1.2);
  expect(await chat.page.evaluate(() => document.body.style.cursor)).toBe('');
});

test('a panel moves by Ctrl-drag, swaps places by key, and typing goes on at the caret', async () => {
  const chat = await openChats(4);
  const { page } = chat;
  // The caret ends between "a" and "c". The "b" typed after all the moves gives "abc" only if both
  // focus and caret outlast them.
  await page.locator('#a textarea').fill('ac');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.down('Control');
  // The pointer goes from the centre of a to d, so a takes the last place and the others each move
  // up one.
  await drag(chat, '#a .messages', 500, 320);
  expect(await structure(chat)).toBe('b|c/d|a');
  expect((await savedSpace(chat))?.panels).toEqual(['b', 'c', 'd', 'a']);
  await page.keyboard.up('Control');

  // The first press swaps a with c above it; the second finds no row above and changes nothing.
  await page.keyboard.press('Alt+Shift+ArrowUp');
  await page.keyboard.press('Alt+Shift+ArrowUp');
  expect(await structure(chat)).toBe('b|a/d|c');
  await page.keyboard.press('Alt+Shift+ArrowLeft');
  expect((await savedSpace(chat))?.panels).toEqual(['a', 'b', 'd', 'c']);
  await page.keyboard.type('b');
  expect(await page.inputValue('#a textarea')).toBe('abc');
  const [written, resting] = await page.$$eval(':is(#a, #b) .composer-inner', (composers) =>
    composers.map((composer) => getComputedStyle(composer).borderTopColor),
  );
  expect(written).not.toBe(resting);

  await page.keyboard.down('Meta');
  // A press on a text field never starts a move, and one of 3 by 2 px is too short to. The button
  // stays down the second time, so a move that had begun would still show its classes.
  await drag(chat, '#a textarea', 500, 0);
  await drag(chat, '#b .messages', 3, 2, false);
  expect(await page.locator('.reordering, .reordering-active').count()).toBe(0);
  expect(await structure(chat)).toBe('a|b/d|c');
});

test('the window decides the shape, and the rows are built anew only when that changes', async () => {
  const chat = await openChats(4);
  const { page } = chat;
  // This handle shows whether the row itself survives: at 1100 px the shape is the same, so the
  // element must still be in the page.
  const row = await page.$('.prow');
  await page.setViewportSize({ width: 1100, height: 800 });
  await page.evaluate(() => new Promise(requestAnimationFrame));
  expect(await row?.evaluate(({ isConnected }) => isConnected)).toBe(true);
  await page.setViewportSize({ width: 2400, height: 600 });
  await expect.poll(() => structure(chat)).toBe('a|b|c|d');
});

test('the half view keeps its share, side and heights by agent, and leaves the grid as it was', async () => {
  const chat = await openChats(4);
  const { page, inside } = chat;
  await drag(chat, '.rz-col', 100, 0);
  await halfOn(chat, 1);
  expect(await structure(chat)).toBe('b:a-c-d');
  await drag(chat, '.hv-split', 480, 0);
  // The click on the messages flips the sides, the one in the composer does not. A second flip
  // would put b back on the left.
  await page.click('#b .messages', { modifiers: ['Control'] });
  await page.click('#b textarea', { modifiers: ['Control'] });
  expect(await structure(chat)).toBe('a-c-d:b');
  await drag(chat, '.hv-split', 250, 0);
  // Divider 2 stands before the third stacked panel, so it trades height between c and d only.
  // Their weights still sum to 2, and a, never resized, has no stored weight.
  await drag(chat, '.hv-hsplit[data-i="2"]', 0, 300);
  const stored = await storedHalf(chat);
  expect(stored).toMatchObject({ conv: 'b', side: 'right', pct: 60 });
  expect(stored.frById).toEqual({ c: expect.closeTo(1.47, 1), d: expect.closeTo(0.53, 1) });

  // Up swaps d with c within the stack. Right has no stacked neighbour to swap with, so it brings
  // the stack to the right of b. The weight of d goes with its chat, not with its place.
  await page.locator('#d textarea').press('Alt+Shift+ArrowUp');
  await page.keyboard.press('Alt+Shift+ArrowRight');
  expect(await structure(chat)).toBe('b:a-d-c');
  expect(await page.$eval('#d', ({ style }) => Number(style.flexGrow))).toBeCloseTo(stored.frById.d);

  await halfOn(chat, 1, false);
  expect([await structure(chat), await weights(chat)]).toEqual(['a|b/d|c', '1,1 1.2,0.8 1,1']);
  expect(await storedHalf(chat)).toBeNull();

  await halfOn(chat, 0);
  // The main agent loses its chat id just before it is discarded, and the stored half view must
  // still go. The three that are left share one row.
  await inside.evaluate(({ conversations: { discardPanel, relayout, chatState } }) => {
    for (const panel of chatState.panels.slice(0, 1)) discardPanel(Object.assign(panel, { convId: null }));
    relayout();
  });
  expect([await structure(chat), await storedHalf(chat)]).toEqual(['b|d|c', null]);
});

test('agents without a chat cannot be the main one, and each has a height of its own in the stack', async () => {
  const chat = await openChats(1);
  for (let count = 0; count < 3; count++) await chat.api.emit('onNewPanel');
  await halfOn(chat, 1);
  await chat.page.getByText('Este agente aún no tiene chat guardado').waitFor();
  expect(await structure(chat)).toBe('a|+/+|+');
  await halfOn(chat, 0);
  // The first stacked panel grows, the second shrinks and the third stays. A weight shared by
  // agents without a chat would make some heights equal.
  await drag(chat, '.hv-hsplit', 0, 100);
  const heights = await chat.page.$$eval('.rest-stack .panel', (all) => all.map((el) => el.clientHeight));
  expect(new Set(heights).size).toBe(3);
});

test.each([
  ['b', 'a:b', 'b'],
  ['gone', 'a|b', undefined],
])('a stored half view of the chat "%s" gives %s', async (conv, shown, kept) => {
  const chat = await openChats(2, { 'halfView:w1': JSON.stringify({ conv, side: 'right' }) });
  // The panels have their chats by now, which applyHalfView relies on: it ends a half view whose
  // chat no panel holds. So "gone" falls back to columns and its stored chat is dropped.
  await chat.inside.evaluate(({ conversations }) => {
    conversations.loadHalfState();
    conversations.applyHalfView();
  });
  expect([await structure(chat), (await storedHalf(chat))?.conv]).toEqual([shown, kept]);
});
