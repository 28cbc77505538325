import { spawn } from 'node:child_process';
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { isRunning } from '../../../test/processes.ts';
import { installDictation } from '../../../test/standins/dictation.ts';
import { createWorld } from '../../../test/world.ts';
import { createProcesses } from '../../agents/main/processes/index.ts';
import type { Services } from '../../base/main/services.ts';
import { registerDictation } from './dictation.ts';

const READY = { type: 'ready' };

function setUp(services: Partial<Services> = {}, world = createWorld()) {
  const context = testContext({ services, world });
  const processes = createProcesses(context, { entornoFinalCompat: (env) => env });
  onTestFinished(processes.killAllRuns);
  registerDictation(context, { processes, claudeSpawnEnv: () => ({ ...world.env, MARK: 'of a Claude child' }) });
  const events = () => context.window.send.mock.calls.map(([, event]) => event);
  return { ...context, processes, events, install: () => installDictation(context.services.folders.application) };
}

async function listening() {
  const t = setUp();
  const program = t.install();
  expect(await t.invoke('dictate:start')).toEqual({ ok: true });
  await expect.poll(t.events).toEqual([READY]);
  return { ...t, program, pid: Number(program.runs()[0]?.pid) };
}

async function pidIn(file: string): Promise<number> {
  await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8')).toMatch(/\d\n/);
  return Number(readFileSync(file, 'utf8'));
}

describe('the dictation program', () => {
  test('its results reach the page, also with a character cut in two, and then its own end', async () => {
    const { program, events, pid } = await listening();
    expect(program.runs()).toMatchObject([{ args: [], env: { MARK: 'of a Claude child' } }]);
    const bytes = Buffer.from('P a\nF añ\n');
    program.print(bytes.subarray(0, -2));
    await expect.poll(events).toHaveLength(2);
    program.print(bytes.subarray(-2));
    await expect.poll(events).toHaveLength(3);
    process.kill(pid);
    await expect
      .poll(events)
      .toEqual([READY, { type: 'partial', text: 'a' }, { type: 'final', text: 'añ' }, { type: 'stopped' }]);
  });

  test('a second start replaces it, and the end of the old one is not taken for that of the new', async () => {
    const { invoke, program, events, pid, processes } = await listening();
    await invoke('dictate:start');
    await expect.poll(() => !isRunning(pid) && events()).toEqual([READY, READY]);
    expect(await invoke('dictate:stop')).toEqual({ ok: true });
    await expect.poll(() => processes.liveProcs.size).toBe(0);
    expect([program.runs().length, events()]).toEqual([2, [READY, READY]]);
  });

  test.each(['navigation-start', 'process-gone', 'closed'])('it ends with its page: %s', async (ending) => {
    const { window, pid } = await listening();
    window.emit(ending);
    await expect.poll(() => isRunning(pid)).toBe(false);
  });

  test('a recorder that it started and that ignores the stop is ended too, and is not heard meanwhile', async () => {
    const { install, invoke, clock, events } = setUp();
    const { path } = install();
    const script = `trap 'echo F late; echo $$ > "$0.told"' TERM\n(trap '' TERM; exec sleep 60) &\necho $! > "$0.pid"\nwait`;
    writeFileSync(path, `#!/bin/sh\n${script}\n`);
    await invoke('dictate:start');
    const recorder = await pidIn(`${path}.pid`);
    await invoke('dictate:stop');
    await pidIn(`${path}.told`);
    await clock.advance(2000);
    await expect.poll(() => isRunning(recorder)).toBe(false);
    expect(events()).toEqual([]);
  });

  test('where the system has no dictation of its own, the user hears what is wrong with the program', async () => {
    const { install, invoke, events } = setUp();
    expect(await invoke('dictate:start')).toEqual({ ok: false, error: 'helper missing' });
    expect(await invoke('dictation:trigger')).toEqual({ ok: false, error: expect.stringContaining('instalar') });

    chmodSync(install().path, 0o644);
    await invoke('dictate:start');
    await expect.poll(() => events()[0]).toEqual({ type: 'error', error: expect.stringContaining('EACCES') });
    expect(await invoke('dictation:trigger')).toEqual({ ok: false, error: expect.stringContaining('EACCES') });
  });
});

describe("macOS's own dictation", () => {
  function onMac(script?: string) {
    const world = createWorld();
    const runner = join(world.folder, 'osascript');
    if (script !== undefined) writeFileSync(runner, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    const redirected = (command: string, args: string[], options: object) =>
      spawn(command === '/usr/bin/osascript' ? runner : 'false', args, options);
    return { ...setUp({ platform: 'darwin', spawn: redirected as typeof spawn }, world), runner };
  }

  const ALLOW = 'Allow Telvano in System Settings → Privacy & Security → Accessibility to use dictation';

  test.each([
    ['case "$#$1$2" in 2-e*Dictat*Dictad*) echo ok;; esac', undefined],
    ['echo notfound; echo "Not Authorized to send events" >&2', ALLOW],
    ['echo "error (-25211)" >&2; exit 1', ALLOW],
    ['echo notfound', 'Turn on macOS Dictation first: System Settings → Keyboard → Dictation'],
    [`echo "  ${'x'.repeat(200)}" >&2`, 'x'.repeat(140)],
    ['exit 1', 'could not start dictation'],
    [undefined, expect.stringContaining('ENOENT')],
  ])('the answer after the script runner did: %s', async (script, error) => {
    expect(await onMac(script).invoke('dictation:trigger')).toEqual({ ok: !error, error });
  });

  test('a script runner that hangs is killed with its group', async () => {
    const { invoke, clock, runner } = onMac('sleep 60 &\necho $! > "$0.pid"\nwait');
    const answer = invoke('dictation:trigger');
    const pid = await pidIn(`${runner}.pid`);
    await clock.advance(8000);
    expect(await answer).toEqual({ ok: false, error: 'dictation trigger timed out' });
    await expect.poll(() => isRunning(pid)).toBe(false);
  });
});
