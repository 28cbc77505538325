/*
 * Drives real windows in a real browser. Functions given to `shell.main` run beside the shell and
 * reach its windows, those given to `shell.page` run in the page. Both sides leave notes, and the
 * tests compare the notes' order, because most of what matters here is which event comes first.
 * Faults are made by endless loops in the page and by signals to the browser's processes, and the
 * limits in `waits` are shortened so that the shell reacts soon.
 */
import { renameSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { startDisplay } from '../../test/display.ts';
import { attach, DEBUGGABLE } from '../../test/shell/attach.ts';
import { createStage, startShell } from '../../test/shell/harness.ts';
import { browserProcesses, signalAll } from '../../test/shell/processes.ts';

type Running = Awaited<ReturnType<typeof startShell>>;

/**
 * Notes both events in the order in which the page gets them, so a test can tell a close that
 * asked for a save from a mere reload.
 */
const SAVING = `for (const type of ['shell:save', 'pagehide']) addEventListener(type, () => transport.call('note', [type]))`;

const echoOf = (shell: Pick<Running, 'page'>) => shell.page(({ transport }) => transport.call('echo', ['alive']));

/**
 * Returns once the page is known to be stuck: the note goes out just before the loop starts. The
 * evaluation cannot finish, so it is not awaited, and its failure when the page ends is ignored.
 */
async function hang(shell: Running): Promise<void> {
  await shell.main(
    ({ window }) => void window.evaluate(`transport.send('note', ['hanging']); for (;;);`).catch(() => {}),
  );
  await expect.poll(() => shell.noted()).toContain('hanging');
}

describe.each(['headless', 'on a display'])('%s', (where) => {
  async function start(): Promise<Running> {
    const display = where === 'headless' ? undefined : await startDisplay();
    if (display) onTestFinished(display.stop);
    return startShell({ script: SAVING, env: display ? { DISPLAY: display.name } : {} });
  }

  test('a close by the user waits for the save, and the next window opens in the same browser', async () => {
    const shell = await start();
    // Kept for the comparison at the end: the same processes mean that the browser outlived its
    // last window.
    const browser = browserProcesses(shell.profile, 'browser');
    expect(shell.output().includes('no display')).toBe(where === 'headless');
    // The timer puts the close after this script's end, with the navigation already asked for.
    await shell.page(() => {
      location.assign('https://example.invalid/');
      setTimeout(() => close());
    });
    await expect
      .poll(() => shell.noted(/save|pagehide|closed|gone/))
      .toEqual(['shell:save', 'pagehide', 'closed', 'all-windows-closed']);
    expect(await shell.main(({ shell, window }) => [shell.windows.count(), window.isDestroyed()])).toEqual([0, true]);

    await shell.open();
    expect(await echoOf(shell)).toBe('alive');
    expect(browserProcesses(shell.profile, 'browser')).toEqual(browser);
  });

  test.each(['renderer', 'browser'] as const)('a reload brings the page back after its %s was killed', async (type) => {
    const shell = await start();
    await shell.page(() => localStorage.setItem('kept', 'yes'));
    // This promise never settles in the page. The note proves that the call is under way before
    // the kill, so its rejection must come from the loss of the process.
    const pending = shell.page(({ transport }) => new Promise(() => transport.send('note', ['waiting'])));
    await expect.poll(() => shell.noted()).toContain('waiting');
    signalAll(browserProcesses(shell.profile, type), 'SIGKILL');
    await expect(pending).rejects.toThrow(/gone/);
    await expect
      .poll(() => shell.valuesOf('process-gone'))
      .toMatchObject([{ reason: type === 'browser' ? 'browser-gone' : 'killed' }]);
    // The window itself outlives its page, which is what lets the same window be reloaded.
    expect(await shell.main(({ window }) => [window.isCrashed(), window.isDestroyed()])).toEqual([true, false]);

    await shell.reload();
    expect(await shell.page(() => localStorage.getItem('kept'))).toBe('yes');
    expect(await shell.main(({ window }) => [window.isCrashed(), window.isLoading()])).toEqual([false, false]);
    expect(shell.noted(/closed/)).toEqual([]);
  });
});

// Nothing here waits for the window to load before asking it something. `transport` exists in the
// page's world but not in the isolated one, which shows where each text ran. The last value,
// undefined, is what closing the unwanted window gives.
test('what is asked of a window before it exists is carried out, in the world that is named', async () => {
  const stage = await createStage();
  const { main } = await stage.launch();
  const seen = await main(async ({ open }) => {
    const unwanted = open();
    const window = open();
    const values = await Promise.all([
      window.evaluate('typeof transport'),
      window.evaluate('typeof transport', 'isolated'),
      window.evaluate('Promise.resolve({ zero: -0, bytes: Uint8Array.of(3) })', 'isolated'),
      window.evaluate('NaN'),
      window.evaluate('nothing.here').catch((failure) => failure.message.split('\n')[0]),
      unwanted.close(),
    ]);
    // Turned into text on the spot, so that the way back to the test has no part in how -0, NaN
    // and the bytes look.
    return process.getBuiltinModule('util').inspect(values, { breakLength: 200, compact: true });
  });
  expect(seen).toBe(
    "[ 'object', 'undefined', { zero: -0, bytes: Uint8Array(1) [ 3 ] }, NaN, 'ReferenceError: nothing is not defined', undefined ]",
  );
});

test('a hidden window that is not throttled keeps drawing, and tells when it is shown and hidden', async () => {
  const shell = await startShell({ window: { appear: 'hidden', backgroundThrottling: false } });
  const presence = () => shell.main(({ window }) => [window.isVisible(), window.isFocused()]);
  // Resolves only if the hidden window gets a frame to draw.
  await shell.page(() => new Promise(requestAnimationFrame));
  expect(await presence()).toEqual([false, false]);
  await shell.main(({ window }) => window.show());
  await expect.poll(presence).toEqual([true, true]);
  await shell.main(({ window }) => window.hide());
  expect(shell.noted(/^(show|hide|focus|blur)$/)).toEqual(['show', 'focus', 'hide', 'blur']);
});

test('a page in an endless loop can be crashed and reloaded in one breath, or just reloaded', async () => {
  const shell = await startShell();
  await hang(shell);
  await shell.main(({ window }) => window.crash());
  await shell.reload();
  // The first two matching notes date from before the crash and are cut off.
  expect(shell.noted(/gone|start|finished/).slice(2)).toEqual(['process-gone', 'navigation-start', 'load-finished']);

  // This time nobody calls `crash`, so the reload alone has to get rid of the looping page. The
  // shorter `silence` keeps that from taking long.
  await shell.main(({ waits, window }) => {
    waits.silence = 200;
    void window.evaluate('for (;;);').catch(() => {});
  });
  await shell.reload();
  expect(await echoOf(shell)).toBe('alive');
});

// The test never wakes the stopped browser, so neither the crash nor the reload may depend on an
// answer from it.
test('a page whose browser is frozen can be crashed and reloaded too', async () => {
  const shell = await startShell();
  signalAll(browserProcesses(shell.profile, 'browser'), 'SIGSTOP');
  await shell.main(({ window, waits }) => {
    waits.pageEnd = 100;
    window.crash();
  });
  await expect.poll(() => shell.noted()).toContain('process-gone');
  await shell.reload();
  expect(await echoOf(shell)).toBe('alive');
});

test('a page that is silent counts as unresponsive, and one that stays so is ended', async () => {
  const stage = await createStage();
  const shell = { ...stage, ...(await stage.launch()) };
  // The heartbeat is set before the window opens, the other limits only once it is there.
  await shell.main(({ waits }) => void Object.assign(waits, { heartbeat: 20 }));
  await shell.open();
  await shell.main(({ waits, handlers, window }) => {
    waits.unresponsive = 100;
    let noticed = false;
    handlers.noticed = () => noticed;
    window.on('unresponsive', () => {
      noticed = true;
    });
  });
  // The loop keeps the page busy until the shell has reported it as unresponsive. That report sets
  // `noticed`, the loop ends, and 'responsive' follows.
  await shell.page(({ transport }) => {
    while (!transport.call('noticed', []));
  });
  await expect.poll(() => shell.noted(/responsive/).slice(-2)).toEqual(['unresponsive', 'responsive']);

  // This loop has no way out, so the page stays silent past `hung` and is ended.
  await shell.main(({ waits, window }) => {
    waits.hung = 100;
    void window.evaluate('for (;;);').catch(() => {});
  });
  await expect.poll(() => shell.valuesOf('process-gone')).toMatchObject([{ reason: 'unresponsive' }]);
});

test('a page whose first load failed is loaded by a reload', async () => {
  const stage = await createStage();
  // With its file moved aside before the launch, the page cannot load. The first reload meets the
  // same gap, and only the second finds the file back in place.
  const [page, aside] = [join(stage.application, 'index.html'), join(stage.application, 'aside')];
  renameSync(page, aside);
  const shell = await stage.launch();
  await shell.main(({ open }) => void open());
  await expect.poll(() => stage.noted()).toContain('navigation-start');
  await shell.main(({ window }) => window.reload());
  expect(await shell.main(({ window }) => window.isLoading())).toBe(true);
  renameSync(aside, page);
  await shell.reload();
  expect(await echoOf(shell)).toBe('alive');
});

test('a debugger that reloads the page and answers its dialogs disturbs nothing', async () => {
  const shell = await startShell({ env: DEBUGGABLE, script: `${SAVING}; transport.send('note', ['started'])` });
  const page = await attach(shell.profile);
  // Without a listener for dialogs, Playwright dismisses them by itself.
  page.context().removeAllListeners('dialog');
  // Each side may still be told of the other's load, so only the script of the new page says that a reload is over.
  for (let reloads = 1; reloads <= 6; reloads++) {
    // Odd rounds reload through the debugger, even ones through the shell. The wait for 'load' is
    // set up before the shell's reload begins, so the event cannot slip by.
    await (reloads % 2 === 1 ? page.reload() : Promise.all([page.waitForEvent('load'), shell.reload()]));
    // One more than the reloads, because the first load noted 'started' too.
    await expect.poll(() => shell.noted(/started/)).toHaveLength(reloads + 1);
  }
  await expect.poll(() => page.evaluate(`transport.call('echo', ['alive'])`)).toBe('alive');
  await shell.main(({ shell }) => shell.lifecycle.quit());
  expect(await shell.exitCode).toBe(0);
  // Each of the six reloads gives one 'pagehide' and no save. Only quitting asks for the save, and
  // does so before the page goes.
  expect(shell.noted(/save|pagehide/)).toEqual([...Array(6).fill('pagehide'), 'shell:save', 'pagehide']);
});

test('a page that only a program looks at has no menu bar, the size it is given and styles of its own', async () => {
  const shell = await startShell({
    body: '<p style="animation: turn 9s">Hola</p>',
    env: { ZUV_STRICT_STORAGE: 'yes' },
    window: { menuBar: false },
  });
  await shell.main(({ window }) => {
    window.setContentSize({ width: 777, height: 555 });
    return window.addStyles('*, ::before { animation: none !important }');
  });
  // The size is the full 777 by 555, so no bar takes room from the page. The added rule beats the
  // inline animation through `!important`, yet the page finds no style sheet in its document.
  const seen = () =>
    shell.page(() => {
      const style = getComputedStyle(document.querySelector('p') as Element);
      const top = getComputedStyle(document.documentElement).getPropertyValue('--shell-top');
      return [innerWidth, innerHeight, style.animationName, top, document.styleSheets.length];
    });
  expect(await seen()).toEqual([777, 555, 'none', '', 0]);

  // The second write is refused with an error that the page can catch, and the first value stays,
  // also after a reload.
  const refused = await shell.page(() => {
    localStorage.setItem('kept', 'yes');
    try {
      localStorage.setItem('kept', 'too much');
    } catch (failure) {
      return [(failure as Error).message, localStorage.getItem('kept')];
    }
  });
  expect(refused).toEqual(['No space left', 'yes']);
  await shell.reload();
  expect(await shell.page(() => localStorage.getItem('kept'))).toBe('yes');
});
