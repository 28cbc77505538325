/*
 * Runs a whole server with a scripted agent and uses it through a real browser page. What is done
 * in the page is checked from both sides: in the page's own text, and in the files, processes and
 * window of the server. Where a test ends the server, it waits for the exit code before
 * web.restart, and takes control again with inControl before it goes on. Most effects arrive late,
 * so the checks poll unless a thing must already be true at that moment.
 */
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { isRunning } from '../../../../test/processes.ts';
import { arrived, inControl, recover, startWeb } from '../../../../test/web.ts';
import { zuvPaths } from '../../../workspaces/main/index.ts';

/**
 * Playwright refuses to act on a locator that matches several elements, so first() keeps this to
 * one when more panels are open.
 */
const composer = (page: Page) => page.locator('.panel textarea').first();

/** Sends a file as a browser does, to the first composer. */
const upload = (page: Page, name: string, bytes: number[]) =>
  page.evaluate(
    async ({ name, bytes }) => {
      // This function runs inside the page: it sees nothing of this module but the name and bytes
      // handed in, and its requests carry the page's own cookies.
      const session = await (await fetch('/session')).json();
      const headers = { 'X-CSRF-Token': session.csrf, 'X-ZUV-Fence': session.fence };
      const client = 'another-client';
      // The upload comes from a client of its own, which has to take control first. The answer
      // holds the fence, sequence number and epoch that the upload then presents.
      const control = await fetch('/control', {
        method: 'POST',
        headers: { ...headers, 'Content-Type': 'application/json' },
        body: JSON.stringify({ client, activate: true }),
      });
      const { fence, next, epoch } = await control.json();
      const { tree, context } = await (await fetch('/snapshot')).json();
      type Node = { id: string; tag?: string; attrs: Record<string, string>; children?: Node[] };
      // Goes depth first and hands down whether a panel has been entered, so a textarea outside
      // any panel is passed over. The class is matched as a word: "panel wide" counts, "panels"
      // does not.
      const find = (node: Node, isInPanel = false): string | undefined => {
        const isHere = isInPanel || /\bpanel\b/.test(node.attrs?.class ?? '');
        if (isHere && node.tag === 'textarea') return node.id;
        for (const child of node.children ?? []) {
          const found = find(child, isHere);
          if (found) return found;
        }
        return undefined;
      };
      // The fence stands after the spread headers, so the one from taking control replaces that of
      // the session. Name and context are percent-encoded, because a header cannot carry every
      // character.
      const answer = await fetch('/upload', {
        method: 'POST',
        headers: {
          ...headers,
          'X-ZUV-Fence': fence,
          'X-ZUV-Client': client,
          'X-ZUV-Node': find(tree) ?? '',
          'X-ZUV-Context': encodeURIComponent(context),
          'X-ZUV-Filename': encodeURIComponent(name),
          'X-ZUV-Mime': 'image/png',
          'X-ZUV-Id': 'upload-0000000000000000',
          'X-ZUV-Seq': String(next),
          'X-ZUV-Epoch': epoch,
        },
        body: new Uint8Array(bytes),
      });
      return { status: answer.status, ...(await answer.json()) };
    },
    { name, bytes },
  );

test('a file from a browser is attached to the message, byte for byte', async () => {
  const web = await startWeb({ signedIn: true });
  const page = await web.open();
  // The values run from 0 to 255 and begin again, so every possible byte occurs. A step that
  // treated the file as text would change some of them.
  const bytes = Array.from({ length: 300_000 }, (_, at) => at % 256);
  expect(await upload(page, 'año ñ.png', bytes)).toMatchObject({ status: 200, state: 'persisted' });
  // The path is read from the state of the server's own window, which shows that the file reached
  // the message and not just the disk.
  const path = await web.server.main(({ context }) =>
    context.mainWin()?.evaluate('zuv.chatState.panels[0].attachments[0].path'),
  );
  expect([...readFileSync(String(path))]).toEqual(bytes);
});

test('a click that changes nothing writes nothing, also while an agent works', async () => {
  const web = await startWeb({ signedIn: true });
  const page = await web.open();
  const { claude } = web.world;
  // The first turn speaks and ends. The second hangs, which keeps an agent at work while the
  // clicks are measured.
  claude.script([{ do: 'say', text: 'Done.' }], [{ do: 'hang' }]);
  await composer(page).click();
  await page.keyboard.type('hola');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('.panel').first().innerText()).toContain('Done.');
  await page.keyboard.type('sigue');
  await page.keyboard.press('Enter');
  await expect.poll(() => claude.runs('turn')[1]?.waitingAt).toBe('hang');
  const { data } = zuvPaths(web.world.root);
  const files = [
    ...['conversations.json', 'kanban.json', 'ui-keys.json'].map((name) => join(data, name)),
    ...['durable-state.json', 'durable-state.log'].map((name) => join(web.world.profile, 'web', name)),
  ];
  // A file that does not exist gives undefined instead of an error, so one that appears later
  // counts as a change too.
  const stamps = () => files.map((file) => statSync(file, { throwIfNoEntry: false })?.mtimeMs);
  // Waits until the menu is gone, or the next click would meet the one still open.
  const click = async () => {
    await page.locator('.panel .messages').first().click({ button: 'right' });
    await page.locator('.kb-ctx').waitFor();
    await page.keyboard.press('Escape');
    await page.locator('.kb-ctx').waitFor({ state: 'detached' });
  };
  // One click goes ahead of the measurement, so that a write which only the first brings is not
  // counted.
  await click();
  // What the answer has left to be written comes within seconds.
  let before: ReturnType<typeof stamps>;
  // Repeats until three seconds pass without a new time on any file. The arrays are compared as
  // strings, since two arrays are never equal by identity.
  do {
    before = stamps();
    await page.waitForTimeout(3000);
  } while (String(stamps()) !== String(before));
  for (let count = 0; count < 3; count++) await click();
  expect(stamps()).toEqual(before);
});

test('an orderly stop ends the agents, and the next start asks before they go on', async () => {
  const web = await startWeb({ signedIn: true });
  const page = await web.open();
  const { claude } = web.world;
  claude.script([{ do: 'run', command: 'npm publish' }, { do: 'hang' }]);
  await composer(page).click();
  await page.keyboard.type('publica');
  await page.keyboard.press('Enter');
  await expect.poll(() => claude.runs('turn')[0]?.waitingAt).toBe('hang');
  // The id is asked for inside the server, so the signal reaches the main process itself and not a
  // program that started it.
  const pid = await web.server.main(() => process.pid);
  process.kill(pid, 'SIGTERM');
  expect(await web.server.exitCode).toBe(0);
  // Looked at once, without polling: when the server has exited, the agent must already be gone.
  expect(isRunning(claude.runs('turn')[0]?.pid ?? 0)).toBe(false);
  await web.restart();
  await inControl(page);
  const tools = page.locator('#web-tools');
  await expect.poll(() => tools.innerText(), { timeout: 30_000 }).toContain('Ejecución pausada');
  // The notice is closed without a decision. The message after it must therefore be held back with
  // a hint, and the count of turns stays at one.
  await tools.getByRole('button', { name: /^Cerrar$/ }).click();
  await composer(page).pressSequentially('¿sigues?');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('#toast').innerText()).toContain('F10');
  expect(claude.runs('turn')).toHaveLength(1);
});

test('a page that crashes brings one new start, and at most one review', async () => {
  const web = await startWeb({ signedIn: true });
  const page = await web.open();
  await composer(page).click();
  await page.keyboard.type('a medias');
  // An input that is still in hand would wait for a review.
  await arrived(web, page, 'a medias');
  await web.server.main(({ context }) => context.mainWin()?.crash());
  // A crash ends with 1, where the orderly stop above ends with 0.
  expect(await web.server.exitCode).toBe(1);
  await web.restart();
  await inControl(page);
  // The tab shows for a while what was there before.
  await arrived(web, page, 'a medias');
  await expect.poll(() => composer(page).inputValue()).toBe('a medias');
});

test('a full disk is told in words, asks for one review at most, and lets the user go on once there is room', async () => {
  const web = await startWeb({ signedIn: true });
  const page = await web.open();
  const full = join(web.world.home, 'full');
  // Replaces the open of the server's file promises, with a file as the switch. While it exists,
  // paths that contain its text are refused with ENOSPC; removing it makes room again, without
  // another call into the server.
  await web.server.main((_, full) => {
    const { existsSync, readFileSync, promises } = process.getBuiltinModule('fs');
    const { open } = promises;
    promises.open = (path, ...rest) =>
      existsSync(full) && String(path).includes(readFileSync(full, 'utf8'))
        ? Promise.reject(Object.assign(new Error('no space'), { code: 'ENOSPC' }))
        : open(path, ...rest);
  }, full);
  const notice = () => page.locator('#web-notice').innerText();
  const answered = async (words: string) => {
    // Makes sure that the typed words have come back from the server before Enter sends them.
    expect(await composer(page).inputValue()).toBe(words);
    await composer(page).press('Enter');
    await expect.poll(() => page.locator('.panel').first().innerText()).toContain(`Respuesta: ${words}`);
  };
  await composer(page).pressSequentially('uno');
  await answered('uno');

  writeFileSync(full, 'conversations');
  await composer(page).pressSequentially('dos');
  await composer(page).press('Enter');
  await expect.poll(notice).toContain('libera espacio');
  const tools = page.locator('#web-tools');
  await tools.getByRole('button', { name: /continuar sin repetir/ }).click();
  // What waits is tried again, and refused before it acts.
  await page.waitForTimeout(6000);
  expect(await tools.innerText()).not.toContain('sin confirmación');
  rmSync(full);
  await recover(web, page);
  // It had acted, so nothing is there to be sent again.
  expect(await composer(page).inputValue()).toBe('');
  await composer(page).pressSequentially('otra');
  await answered('otra');
  const said = await page.locator('.panel').first().innerText();
  // Counts lines that are exactly "dos", so "Respuesta: dos" is left out. One such line means that
  // the message was neither lost nor sent twice.
  expect(said.match(/^dos$/gm)).toHaveLength(1);

  writeFileSync(full, '');
  await composer(page).pressSequentially('tres');
  await expect.poll(notice).toMatch(/libera espacio/i);
  // The script's value is that of its last statement: the error's name when the storage refuses,
  // undefined when it accepts.
  const store = "try { localStorage.setItem('a', 'b') } catch (failure) { failure.name }";
  const refusal = () => web.server.main(({ context }, script) => context.mainWin()?.evaluate(script), store);
  expect([await refusal(), await tools.isVisible()]).toEqual(['QuotaExceededError', false]);
  rmSync(full);
  await recover(web, page);
  await answered('tres');
});
