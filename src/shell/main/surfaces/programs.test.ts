/*
 * Runs the opener, the notifications and the power events against small shell scripts that take
 * the place of the desktop's programs. Each script writes its arguments to a file beside itself,
 * and argsOf reads them back, so a test can tell what was started and with what. The scripts are
 * real processes while the services' time is a manual clock, so tests poll for the former and
 * advance the latter themselves.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { testServices } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { createWorld } from '../../../../test/world.ts';
import type { PowerEvent } from '../../surfaces.ts';
import { createSurfaces } from './index.ts';
import { startCompanion } from './programs.ts';
import { waits } from './waits.ts';

/** A desktop that has only the given programs: shell scripts that also note their arguments. */
function desktopWith(programs: Record<string, string>, env: Record<string, string> = {}, platform = process.platform) {
  const world = createWorld();
  const bin = join(world.folder, 'desktop');
  mkdirSync(bin);
  for (const [name, script] of Object.entries(programs)) {
    // The arguments are noted, one per line, before the script's own body runs, so they are there
    // even when the body fails or stays. A second run overwrites the first.
    writeFileSync(join(bin, name), `#!/bin/sh\nprintf '%s\\n' "$@" > "$0.args"\n${script}\n`, { mode: 0o755 });
  }
  const clock = manualClock();
  const services = testServices(world, { clock, platform, env: { ...world.env, PATH: bin, ...env } });
  const host = { services, hasDisplay: true, onWindow: vi.fn(), openBareWindow: vi.fn(), quit: vi.fn() };
  const { surfaces, control } = createSurfaces(host);
  function argsOf(name: string) {
    const file = join(bin, `${name}.args`);
    // The last newline leaves an empty piece, which slice drops. Undefined means that the program
    // never ran.
    return existsSync(file) ? readFileSync(file, 'utf8').split('\n').slice(0, -1) : undefined;
  }
  return { ...surfaces, control, services, clock, home: world.home, argsOf };
}

test('a companion ends when the pipes of this process close', async () => {
  const children: ReturnType<typeof spawn>[] = [];
  // push returns the new length, so the index before it is the child just added: it is noted and
  // returned in one step.
  const noting = (...args: Parameters<typeof spawn>) => children[children.push(spawn(...args)) - 1];
  const services = testServices(createWorld(), { spawn: noting as typeof spawn });
  const child = startCompanion(services, '/bin/sleep', ['60']);
  // Closing this pipe by hand imitates the end of the test process. The returned child must then
  // die by the signal, long before its 60 seconds are over.
  children[1]?.stdin?.destroy();
  await expect.poll(() => child.signalCode).toBe('SIGTERM');
});

describe('opener', () => {
  test('nothing can become an option', async () => {
    const { opener, argsOf } = desktopWith({ 'xdg-open': '' });
    // The name is made absolute and does not exist, so its parent, the current folder, is opened
    // instead.
    await opener.showInFolder('--help');
    expect(argsOf('xdg-open')).toEqual([resolve('.')]);
    // This has no scheme, so new URL throws before a program is looked for.
    await expect(opener.openExternal('--version')).rejects.toThrow();
    await opener.openExternal('https://example.invalid/?a=1&b=$(id)');
    expect(argsOf('xdg-open')).toEqual(['https://example.invalid/?a=1&b=$(id)']);
  });

  test('failures are told', async () => {
    const { opener, home } = desktopWith({ 'xdg-open': 'exit 3' });
    expect(await opener.openPath(join(home, 'gone'))).toMatch('No existe');
    expect(await opener.openPath(home)).toMatch('Ninguna aplicación');
    await expect(desktopWith({}).opener.openExternal('https://example.invalid')).rejects.toThrow('xdg-open');
  });

  test('an opener that stays is a success', async () => {
    const { opener, clock, home, argsOf } = desktopWith({ 'xdg-open': '/bin/sleep 20; exit 4' });
    const answer = opener.openPath(home);
    // Waits for the script to run, which shows that the opener's own time limit is already set.
    // Advancing the clock earlier could miss it.
    await expect.poll(() => argsOf('xdg-open')).toBeDefined();
    await clock.advance(waits.opener);
    expect(await answer).toBe('');
  });

  test('the file manager selects a file when it can', async () => {
    const bus = { DBUS_SESSION_BUS_ADDRESS: 'x' };
    const { opener, home, argsOf } = desktopWith({ 'dbus-send': '', 'xdg-open': '' }, bus);
    put(home, { 'a, b': '' });
    await opener.showInFolder(join(home, 'a, b'));
    // The space is encoded by pathToFileURL and the comma by the opener itself, since a bare comma
    // would split the array into two addresses.
    expect(argsOf('dbus-send')).toContain(`array:string:file://${home}/a%2C%20b`);
    expect(argsOf('xdg-open')).toBeUndefined();
  });

  // Each row holds the path asked for and the folder expected, both relative to the home folder;
  // an empty string means the home folder itself.
  test.each([
    ['proyecto/abrir.desktop', 'proyecto'],
    ['proyecto/abrir.desktop/notas.txt', 'proyecto'],
    ['proyecto/nada/notas.txt', 'proyecto'],
    ['nada', ''],
  ])('without a file manager, %s leads to the nearest folder and never to a file', async (path, folder) => {
    // The bus is there, but nobody answers on it.
    const bus = { DBUS_SESSION_BUS_ADDRESS: 'x' };
    // The failing script matters for the first row, whose file exists. The other paths are not
    // found, so the file manager is not even asked.
    const { opener, home, argsOf } = desktopWith({ 'dbus-send': 'exit 1', 'xdg-open': '' }, bus);
    put(home, { 'proyecto/abrir.desktop': '[Desktop Entry]' });
    expect(await opener.showInFolder(join(home, path))).toBe('');
    expect(argsOf('xdg-open')).toEqual([join(home, folder)]);
  });

  test('nor does a file manager get what stands below a file, which it would open', async () => {
    const bus = { DBUS_SESSION_BUS_ADDRESS: 'x' };
    const { opener, home, argsOf } = desktopWith({ 'dbus-send': '', 'xdg-open': '' }, bus);
    put(home, { 'abrir.desktop': '[Desktop Entry]' });
    // Looking up a path below a file fails, so dbus-send is skipped. The search then climbs past
    // the file to the home folder.
    await opener.showInFolder(join(home, 'abrir.desktop/notas.txt'));
    expect([argsOf('dbus-send'), argsOf('xdg-open')]).toEqual([undefined, [home]]);
  });

  test('on a Mac, where an application is a folder, none is opened to show what is missing in it', async () => {
    const { opener, home, argsOf } = desktopWith({ open: '' }, {}, 'darwin');
    put(home, { 'Cosas.app/Contents': '' });
    await opener.showInFolder(join(home, 'Cosas.app/informe.pdf'));
    // With -R the folder is selected and not opened.
    expect(argsOf('open')).toEqual(['-R', join(home, 'Cosas.app')]);
  });

  test('a text goes to the editor that the desktop names for texts, whatever its own kind', async () => {
    const { opener, home, argsOf } = desktopWith({ 'xdg-mime': 'echo mousepad.desktop', 'gtk-launch': '' });
    expect(await opener.openText(join(home, 'deploy.sh'))).toBe('');
    expect(argsOf('gtk-launch')).toEqual(['mousepad.desktop', join(home, 'deploy.sh')]);
    // Without xdg-mime no editor is known, so gtk-launch is not tried although it is there.
    expect(await desktopWith({ 'gtk-launch': '' }).opener.openText(home)).toBe('Falta un editor de texto.');
  });

  test('when it only records, it starts nothing', async () => {
    // The script would fail if it ran, so the empty answer below shows that it did not.
    const { opener, control, home, argsOf } = desktopWith({ 'xdg-open': 'exit 3' });
    control.recordOnly();
    expect(await opener.openPath(home)).toBe('');
    expect(control.opened()).toEqual([{ kind: 'path', target: home }]);
    expect(argsOf('xdg-open')).toBeUndefined();
  });
});

test('without a window a notification goes to notify-send', async () => {
  const { notifications, argsOf } = desktopWith({ 'notify-send': '' });
  // The title looks like an option, and the "--" before it keeps it a text.
  notifications.show({ title: '-u', body: '<b>' });
  await expect.poll(() => argsOf('notify-send')).toEqual(['--app-name=Telvano', '--', '-u', '&lt;b>']);
});

describe('power', () => {
  function listening(programs: Record<string, string>) {
    // The session address is needed for the lock signals; without it only the sleep monitor would
    // start.
    const desktop = desktopWith(programs, { DBUS_SESSION_BUS_ADDRESS: 'x' });
    const heard: PowerEvent[] = [];
    for (const event of ['suspend', 'resume', 'lock-screen', 'unlock-screen'] as const) {
      desktop.power.on(event, () => heard.push(event));
    }
    return { ...desktop, heard };
  }

  // Here the value stands on an indented second line, so the reader has to carry the signal's name
  // over from the first.
  const monitorSignal = (name: string, value: boolean) =>
    `signal sender=:1.2; interface=x; member=${name}\n   boolean ${value}`;
  const gdbusSignal = (name: string, value: boolean) => `/org/freedesktop/x: org.freedesktop.x.${name} (${value},)`;

  test.each([
    ['dbus-monitor', monitorSignal],
    ['gdbus', gdbusSignal],
  ])('%s tells of each change once', async (program, signal) => {
    // The repeated true must be heard as one lock.
    const lock = [true, true, false].map((value) => signal('ActiveChanged', value));
    const sleep = [true, false].map((value) => signal('PrepareForSleep', value));
    // The two foreign signals follow an ActiveChanged. If its name still held, their values would
    // count as another lock and unlock.
    const lines = [...lock, signal('PrepareForShutdown', true), signal('Other', false), ...sleep].join('\n');
    // Only the monitor of the system bus prints, so all signals come from one process and their
    // order is certain.
    const { clock, heard, argsOf } = listening({ [program]: `case "$*" in *--system*) echo '${lines}';; esac` });
    expect(argsOf(program)).toBeUndefined();
    await clock.advance(waits.powerStart);
    await expect.poll(() => heard).toEqual(['lock-screen', 'unlock-screen', 'suspend', 'resume']);
  });

  test('a jump of the wall clock shows a sleep; a correction does not', async () => {
    const { clock, heard } = listening({});
    // Each check measures from the one before. 2,000 is below the 10,000 that count as a sleep,
    // and the hour back is a negative jump. Only 600,000 is reported, and the zero after it shows
    // that it is not reported twice.
    for (const jump of [2_000, -3_600_000, 0, 600_000, 0]) {
      clock.setNow(clock.now() + jump);
      await clock.advance(waits.sleepCheck);
    }
    expect(heard).toEqual(['suspend', 'resume']);
  });
});
