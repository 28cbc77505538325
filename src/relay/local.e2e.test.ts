// The local platform of a Mac, whole: only the system's name is not real.
import { cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { launchApp } from '../../test/app.ts';
import { attach } from '../../test/attach.ts';
import { startDisplay } from '../../test/display.ts';
import { applicationOf, currentKit } from '../../test/kit.ts';
import { installLocalServer, serverNotes } from '../../test/local-server.ts';
import { errorLog, pointAtRoot } from '../../test/profile.ts';
import { openLine } from '../../test/relay.ts';
import { createWorld } from '../../test/world.ts';
import { browserFolderOf } from '../shell/main/index.ts';

/**
 * Copies the application into the test's own world, so that the server can be put in or left out
 * there. A script preloaded through NODE_OPTIONS makes process.platform read 'darwin' before the
 * application's own code runs.
 */
async function startOnMac({ hasServer = true } = {}) {
  const world = createWorld();
  const { folder, profile } = world;
  pointAtRoot(world);
  const [application, asMac] = [join(folder, 'app'), join(folder, 'as-mac.cjs')];
  cpSync(applicationOf(currentKit()), application, { recursive: true });
  if (hasServer) installLocalServer(application);
  // Not for what the application starts.
  writeFileSync(
    asMac,
    "Object.defineProperty(process, 'platform', { value: 'darwin' }); delete process.env.NODE_OPTIONS;",
  );
  const display = await startDisplay();
  onTestFinished(display.stop);
  const env = { NODE_OPTIONS: `--require=${asMac}`, ZUV_LOCAL_PROFILE: profile, DISPLAY: display.name };
  return launchApp({ world, application, env });
}

test('the window shows the web server, also after a crash of that, and the engine listens to it alone', async () => {
  const { world, main, exitCode } = await startOnMac();
  const { profile } = world;
  // Counts trusted loads of the start page. The count goes from 1 to 2 when the window loads it
  // anew after the crash.
  const shown = () => serverNotes(profile).filter(({ url, isTrusted }) => url === '/' && isTrusted).length;
  await expect.poll(shown, { timeout: 60_000 }).toBe(1);

  const line = openLine(join(profile, 'run/e.sock'));
  // The token comes from the same profile as the socket, and hello goes out before the first call.
  // The id 'a' ties the result to that call.
  line.say({ t: 'hello', token: readFileSync(join(profile, 'run/relay.token'), 'utf8') });
  line.say({ t: 'invoke', id: 'a', ch: 'zuv:live-reqs', args: [] });
  const answer = expect.objectContaining({ t: 'result', id: 'a', ok: true });
  await expect.poll(() => line.frames).toContainEqual(answer);

  // Process ids in the order of the starts: the first is the server killed below, the second the
  // one that replaced it.
  const pids = () => serverNotes(profile).flatMap(({ started }) => (started ? [Number(started)] : []));
  process.kill(pids()[0] ?? 0, 'SIGKILL');
  await expect.poll(shown).toBe(2);

  // As Cmd+Q does: without its own page, the engine could serve nobody.
  await main(({ context }) => void context.mainWin()?.close());
  expect(await exitCode).toBe(0);
  // The last note must be the end of the second server, so quitting leaves no replacement running.
  await expect.poll(() => serverNotes(profile).at(-1)).toEqual({ ended: pids()[1] });
  expect([existsSync(join(profile, 'run/e.sock')), errorLog(world)]).toEqual([false, []]);
});

test('a start that fails says why in a window that its user sees, and ends once that is answered', async () => {
  const { world, exitCode } = await startOnMac({ hasServer: false });
  const { page } = await attach(browserFolderOf(world.profile), 'dialog.html');
  // Waits until a div directly under html is topmost at that point, since a key pressed earlier
  // could miss the dialog.
  await page.waitForFunction(() => document.elementFromPoint(5, 5)?.matches('html > div'));
  // The window may close before the key's answer is back.
  await page.keyboard.down('Enter').catch(() => {});
  expect(await exitCode).toBe(1);
});
