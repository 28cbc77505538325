/*
 * Checks inside a page which workspace a panel is matched to, and in which folder its agent then
 * runs. Both tests open the page without panels, hand bare objects with just a `convId` to the
 * page's own functions and compare the folders that come back.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';
import type { ChatPanel } from '../index.ts';

const open = chatPages();

const spaces = ['shown', 'listing', 'caching', 'tagged'].map((id) => {
  // The null in this list must not match a panel without a chat: that one gets /caching or /shown,
  // not /listing.
  return { id, name: id, folder: `/${id}`, panels: id === 'listing' ? [null, 'listed'] : [] };
});
const chats = [
  { id: 'listed', folder: '/tagged' },
  { id: 'loose', folder: '/tagged' },
  { id: 'stray', folder: '/gone' },
];

test('a panel belongs where its chat is listed, else where it is kept, else to its folder, else in view', async () => {
  const { inside } = await open({ panels: 0, spaces, chats });
  // `listed` fits three workspaces at once when cached, and `loose` two, so the rows show which
  // rule wins.
  const cases: [convId: string | null, cached: boolean, folder: string][] = [
    ['listed', true, '/listing'],
    ['loose', true, '/caching'],
    [null, true, '/caching'],
    ['loose', false, '/tagged'],
    ['stray', false, '/shown'],
    [null, false, '/shown'],
  ];
  const folders = await inside.evaluate(({ workspaces: { panelFolder, workspaceState } }, cases) => {
    return cases.map(([convId, cached]) => {
      const panel = { convId } as ChatPanel;
      // The cache is searched for the panel object itself, so both must share one object.
      workspaceState.wsCache.set('caching', { panels: cached ? [panel] : [] } as never);
      return panelFolder(panel);
    });
  }, cases);
  expect(folders).toEqual(cases.map(([, , folder]) => folder));
});

test('only the user who shares an agent runs it in the folder that it came from', async () => {
  const { inside } = await open({ panels: 0, spaces, chats });
  const folders = await inside.evaluate(({ app, conversations }) => {
    const lookups = [
      () => ({ owner: true, srcFolder: '/origin' }),
      () => ({ srcFolder: '/origin' }),
      () => ({ owner: true }),
      () => {
        throw new Error('broken');
      },
    ];
    return lookups.map((shareOf) => {
      // A lookup that throws must count as no share, and so end at /listing.
      Object.assign(app.neighbours.share, { shareOf });
      return conversations.panelRunFolder({ convId: 'listed' } as ChatPanel);
    });
  });
  expect(folders).toEqual(['/origin', '/listing', '/listing', '/listing']);
});
