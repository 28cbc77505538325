/*
 * Types unsent words into chat composers, ends the page and checks which words return, and where.
 * Most tests work on single pages: `start` opens one on given page storage, and `left` waits for a
 * save and returns the storage for the next `start`, so a chain of pages stands for restarts. The
 * last test runs the whole application and ends its page by reload, crash and kill.
 */
import { expect, test } from 'vitest';
import { startApp } from '../../../../test/app.ts';
import { answered, panelAt, written } from '../../../../test/at-desk.ts';
import { chatPages, FOLDER, OTHER_FOLDER, talk } from '../../../../test/chat-page.ts';
import { setDesk } from '../../../../test/desk.ts';
import { errorLog } from '../../../../test/profile.ts';
import { createWorld } from '../../../../test/world.ts';
import type { ChatPanel } from './panel.ts';

const open = chatPages();

/**
 * A null is a panel without a chat, so its draft has no chat id to go by and must return by its
 * place.
 */
const SPACES = [
  { id: 'uno', name: 'uno', folder: FOLDER, panels: ['a', null, null] },
  { id: 'dos', name: 'dos', folder: OTHER_FOLDER, panels: ['b', null] },
];

/** A page that finds what the one before has stored. */
async function start(stored: Record<string, string> = { workspaces: JSON.stringify(SPACES) }, webMode = false) {
  const opened = await open({ panels: 0, spaces: [], stored, webMode });
  await opened.api.always('convGet', talk('Hola', 'Hecho'));
  // The resume is not awaited, so panels may still be loading when `start` returns; tests
  // therefore poll for what they expect.
  await opened.inside.evaluate(({ workspaces }) => {
    workspaces.loadWorkspaces();
    void workspaces.bootResumeAllWorkspaces(null, workspaces.workspaceState.activeWsId);
  });
  const storage = () => opened.page.evaluate(() => ({ ...localStorage }) as Record<string, string>);
  return {
    ...opened,
    composer: (at: number) => opened.page.locator('#panels textarea').nth(at),
    attach: (at: number) =>
      opened.inside.evaluate(({ conversations: { chatState, restoreDraft } }, at) => {
        const panel = chatState.panels[at];
        if (panel) restoreDraft(panel, { text: '', attachments: [{ name: 'a.txt', path: '/a.txt' }] });
      }, at),
    // One line per panel in view: chat id or `_`, then words, then attachment names. Empty parts
    // drop out, so an untouched panel without a chat reads `_`, and one with words and a file
    // reads `_ nuevo a.txt`.
    drafts: () =>
      opened.inside.evaluate(({ conversations }) =>
        conversations.chatState.panels.map(({ convId, input, attachments }) =>
          [convId ?? '_', input.value, ...attachments.map(({ name }) => name)].filter(Boolean).join(' '),
        ),
      ),
    /** Page storage as the page leaves it, once these words stand there. */
    async left(words: string) {
      // Typing only schedules a save, so storage lags behind the composer. A save takes all
      // composers, so waiting for the words typed last covers the earlier ones too.
      await expect.poll(async () => JSON.stringify(await storage())).toContain(words);
      return storage();
    },
  };
}

test('what was typed comes back in its own chat or place, also where no page has looked since', async () => {
  const first = await start();
  await first.composer(0).fill('para a');
  await first.composer(2).fill('nuevo');
  await first.attach(2);
  await first.enter('dos');
  await first.composer(0).fill('para b');

  const second = await start(await first.left('para b'));
  await expect.poll(second.drafts).toEqual(['b para b', '_']);
  await second.composer(1).fill('más');

  // The second page never entered `uno`, yet its drafts must pass through that page's saves to
  // reach the third.
  const third = await start(await second.left('más'));
  await expect.poll(third.drafts).toEqual(['b para b', '_ más']);
  await third.enter('uno');
  await expect.poll(third.drafts).toEqual(['a para a', '_', '_ nuevo a.txt']);
});

test('a chat that is closed keeps its words, and those that were sent are forgotten at once', async () => {
  const first = await start();
  await first.composer(0).fill('para a');
  await first.act('closePanel', 0);
  await first.composer(0).fill('enviado');
  await first.left('enviado');
  // Sending and reading share one synchronous step, so a delayed save could not pass. A missing
  // key gives undefined twice and fails as well.
  const stored = await first.inside.evaluate(({ conversations: { chatState }, turns }) => {
    turns.turnRunner.sendMessage(chatState.panels[0] as ChatPanel);
    return localStorage.getItem('zuvDraftChanges');
  });
  expect([stored?.includes('para a'), stored?.includes('enviado')]).toEqual([true, false]);

  const second = await start(await first.left('para a'));
  await second.inside.evaluate(({ conversations }) => void conversations.openConvFromSearch({ id: 'a' }));
  await expect.poll(second.drafts).toContain('a para a');
});

test('a server forgets sent words at once too, so that a kill before their input counts brings none back', async () => {
  const { composer, inside } = await start(undefined, true);
  await composer(1).fill('enviado');
  // On a server the timed save does nothing, so the words are saved by hand first; otherwise their
  // absence after sending would prove nothing.
  const stored = await inside.evaluate(({ conversations: { chatState, saveDrafts }, turns }) => {
    const drafts = () => localStorage.getItem('zuvWebDrafts') ?? '';
    saveDrafts();
    const before = drafts();
    turns.turnRunner.sendMessage(chatState.panels[1] as ChatPanel);
    return [before, drafts()];
  });
  expect(stored.map((text) => text.includes('enviado'))).toEqual([true, false]);
});

test('drafts that cannot be read are told before anybody types', async () => {
  // The stored JSON breaks off after its key. Nobody types here: `startDrafts` schedules the save
  // that brings the notice.
  const { toast } = await start({ workspaces: JSON.stringify(SPACES), zuvWebDrafts: '{"conv:a":' });
  await expect.poll(toast).toContain('Los mensajes a medio escribir estaban dañados');
});

test('what is being written outlives a reload, a crash of the page and a kill of the application', async () => {
  const app = await startApp({
    world: setDesk(createWorld(), { uno: ['a', null] }, [answered('a')]),
    before: ({ waits }) => Object.assign(waits.app, { afterProcessLoss: 50 }),
  });
  // Reassigned after each loss of the page; `composer` reads it at every call and so follows.
  let { page } = app;
  const composer = (at: number) => panelAt(page, at).locator('textarea');
  const words = () => Promise.all([0, 1].map((at) => composer(at).inputValue()));
  const isStored = async (text: string) => {
    await expect.poll(() => page.evaluate(() => localStorage.getItem('zuvDraftChanges'))).toContain(text);
    await written(page);
  };
  await composer(0).fill('uno');
  await composer(1).fill('nuevo');
  // No wait for storage here, since leaving the page saves the drafts; a crash or kill gives no
  // such chance.
  await page.reload();
  page = await app.openPage();
  await expect.poll(words).toEqual(['uno', 'nuevo']);

  await composer(0).fill('uno dos');
  await isStored('uno dos');
  await app.main(({ context }) => context.mainWin()?.crash());
  await expect.poll(() => errorLog(app.world).join()).toContain('renderer recovery reload');
  page = await app.openPage();
  await expect.poll(words).toEqual(['uno dos', 'nuevo']);

  await composer(1).fill('nuevo también');
  // Waits for the new word, because `nuevo` alone was stored earlier and would match at once.
  await isStored('también');
  await app.kill();
  ({ page } = await startApp({ world: app.world }));
  await expect.poll(words).toEqual(['uno dos', 'nuevo también']);
});
