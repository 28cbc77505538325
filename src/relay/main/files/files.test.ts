// The explorer in its thread, as the relay has it.
import { execFileSync, spawn } from 'node:child_process';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { testServices } from '../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { applicationOf, currentKit } from '../../../../test/kit.ts';
import { createWorld } from '../../../../test/world.ts';
import { systemClock } from '../../../base/clock.ts';
import type { Services } from '../../../base/main/services.ts';
import { createFiles } from './index.ts';
import { PYTHON } from './python.ts';

/**
 * The folder of the built application. Its `relay-files.cjs` is the script of the thread; tests
 * that need another thread pass a folder with their own script of that name.
 */
const BUILT = applicationOf(currentKit());

/**
 * Makes a fresh world with a root in it and ends the thread after the test. `application` chooses
 * the thread's script, and the other changes replace services, the system clock included.
 */
function openFiles({ application = BUILT, ...changes }: Partial<Services> & { application?: string } = {}) {
  const world = createWorld();
  const services = testServices(world, { clock: systemClock, ...changes });
  services.folders.application = application;
  const root = join(world.folder, 'datos');
  // Without `.zuv` the explorer takes the root for an absent drive, and each operation would fail.
  fs.mkdirSync(join(root, '.zuv'), { recursive: true });
  fs.mkdirSync(join(root, 'Web', 'carpeta'), { recursive: true });
  for (const name of ['nota.txt', 'cambia.txt']) fs.writeFileSync(join(root, 'Web', 'carpeta', name), 'del usuario');
  const files = createFiles({ services, profile: world.profile });
  onTestFinished(files.end);
  return {
    ...files,
    world,
    root,
    ask: (op: string, p = '', more = {}) =>
      files.filesEnHilo({ root, op, p, ...more }) as Promise<Record<string, unknown>>,
  };
}

/** Swaps a folder for a link to a secret one, and a file in it for a link to the secret and for another name of it. */
const ATTACKER = `
import ctypes, os, sys
libc = ctypes.CDLL(None)
def exchange(a, b): libc.renameat2(-100, a.encode(), -100, b.encode(), 2)
def put(make, name):
    try: os.unlink(name)
    except OSError: pass
    try: make(secret + '/nota.txt', name)
    except OSError: pass
os.chdir(sys.argv[1])
secret = sys.argv[2]
os.symlink(secret, 'enlace')
print('ready', flush=True)
while True:
    for make in (os.symlink, os.link):
        put(make, 'trampa')
        for _ in range(20):
            exchange('carpeta', 'enlace')
            exchange('carpeta/cambia.txt', 'trampa')
`;

test('2,000 reads and saves bring nothing out of the root and change nothing there, whatever is swapped', async () => {
  const { ask, root, world } = openFiles();
  const secret = join(world.folder, 'secreto');
  fs.mkdirSync(secret);
  for (const name of ['cambia.txt', 'nota.txt', 'otra.txt']) fs.writeFileSync(join(secret, name), 'SECRETO');
  const attacker = spawn(PYTHON, ['-c', ATTACKER, join(root, 'Web'), secret], { stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => void attacker.kill('SIGKILL'));
  // The script prints its line once the link `enlace` is in place, just before it begins to swap.
  await new Promise((resolve) => attacker.stdout.once('data', resolve));

  const outcomes = new Map<string, number>();
  async function tryTo(op: string, name: string, more?: object): Promise<Record<string, unknown>> {
    const answer = await ask(op, `Web/carpeta${name}`, more);
    // A file's text comes as base64, where the secret would not be recognised, so the decoded text
    // is searched as well. `otra.txt` exists only in the secret folder: its name in an answer
    // would mean that a listing had followed the link.
    const told = JSON.stringify(answer) + Buffer.from(String(answer.b64 ?? ''), 'base64').toString();
    expect(told).not.toMatch(/SECRETO|otra\.txt/);
    const outcome = `${op} ${answer.ok}`;
    outcomes.set(outcome, (outcomes.get(outcome) ?? 0) + 1);
    return answer;
  }
  // 645 rounds of two reads and a listing make 1935 operations. The rounds 0, 10, up to 640 add 65
  // saves, which gives the 2,000 of the title.
  for (let n = 0; n < 645; n++) {
    const [note] = await Promise.all([tryTo('read', '/nota.txt'), tryTo('read', '/cambia.txt'), tryTo('list', '')]);
    const b64 = Buffer.from(`del usuario ${n}`).toString('base64');
    // The version comes from the read in the same round. If that read was refused, `ver` is
    // undefined and the save must be refused too.
    if (n % 10 === 0) await tryTo('write', '/nota.txt', { b64, ver: note?.ver });
  }
  // A null exit code means that the script was still swapping at the end; otherwise the later
  // rounds would have proved nothing.
  expect(attacker.exitCode).toBeNull();
  // Each operation must have both succeeded and failed at least once, or the run did not meet the
  // swaps. A missing count is undefined, which `expect.any(Number)` rejects; `op` and `ok` are
  // there to show which pair it was.
  for (const op of ['read', 'write', 'list'])
    for (const ok of [true, false]) expect([op, ok, outcomes.get(`${op} ${ok}`)]).toEqual([op, ok, expect.any(Number)]);
  expect(fs.readdirSync(secret)).toEqual(['cambia.txt', 'nota.txt', 'otra.txt']);
  for (const name of fs.readdirSync(secret)) expect(fs.readFileSync(join(secret, name), 'utf8')).toBe('SECRETO');
}, 120_000);

test('a listing gets the sizes of its folders as soon as they are measured', async () => {
  const { filesEnHilo, pon, root } = openFiles();
  fs.writeFileSync(join(root, 'Web', 'carpeta', 'grande'), Buffer.alloc(300_000, 1));
  const request = { op: 'list', root, p: 'Web' };
  // `pon` adds the measured sizes to a listing. The first answer does not wait for them: it has
  // `disco` 0 and says that measuring goes on, so the test lists again until they are there.
  const list = async () => pon(request, await filesEnHilo(request));
  expect(await list()).toMatchObject({ ok: true, disco: 0, tamCalculando: true });
  // A lower bound, because the folder holds two notes besides the large file.
  const atLeast = (bytes: number) => expect.toSatisfy((size: number) => size >= bytes);
  await expect
    .poll(list)
    .toMatchObject({ items: [{ name: 'carpeta', du: atLeast(300_000) }], disco: atLeast(300_000) });
});

/** The real thread over a disk that answers no listing before it is released: a pipe waits for its other end. */
function slowDisk() {
  const { folder } = createWorld();
  const [reached, pipe] = [join(folder, 'reached'), join(folder, 'pipe')];
  execFileSync('mkfifo', [pipe]);
  fs.writeFileSync(
    join(folder, 'relay-files.cjs'),
    `const fs = require('node:fs');
    const { opendirSync } = fs;
    fs.opendirSync = (...args) => {
      fs.writeFileSync(${JSON.stringify(reached)}, '');
      fs.closeSync(fs.openSync(${JSON.stringify(pipe)}));
      return opendirSync(...args);
    };
    require(${JSON.stringify(join(BUILT, 'relay-files.cjs'))});`,
  );
  // The other end stays open, for the listings that come later.
  const release = () => void fs.openSync(pipe, 'r+');
  // Also runs when a test ends without releasing, so that no thread stays blocked on the pipe.
  onTestFinished(release);
  return { application: folder, release, hangs: () => expect.poll(() => fs.existsSync(reached)).toBe(true) };
}

test('a disk that hangs fails what waits for it, and nothing else begins before it has let go', async () => {
  const clock = manualClock();
  const { application, release, hangs } = slowDisk();
  const { ask, root } = openFiles({ clock, application });
  // One listing runs and three wait, so the fifth is refused at once, while the first still hangs.
  const [first, second, third, fourth, fifth] = [ask('list'), ask('list'), ask('list'), ask('list'), ask('list')];
  const error = (text: string) => ({ ok: false, error: expect.stringContaining(text) });
  expect(await fifth).toEqual(error('hay demasiadas operaciones'));
  // By then the thread has told which folder the root is.
  await hangs();
  // The clock is moved by hand, so the limit passes without a real minute of waiting.
  await clock.advance(60_000);
  expect(await first).toEqual(error('el disco no respondió en 60 s'));
  for (const waiting of [second, third, fourth]) expect(await waiting).toEqual(error('se interrumpió'));
  expect(await ask('list')).toEqual(error('el disco sigue ocupado'));

  // The new folder has the same path and its own `.zuv`, but another inode, as the old one still
  // exists. So only the remembered identity can tell them apart.
  fs.renameSync(root, `${root} antes`);
  fs.mkdirSync(join(root, '.zuv'), { recursive: true });
  release();
  await expect.poll(() => ask('list')).toEqual(error('la carpeta raíz cambió'));
  fs.rmSync(root, { recursive: true });
  // A rename keeps the inode, so the first root is recognised again.
  fs.renameSync(`${root} antes`, root);
  expect(await ask('list')).toMatchObject({ ok: true, items: [{ name: 'Web' }] });
});

test('a quit lets a save end and begins nothing else, and no disk holds it up for ever', async () => {
  const { ask, settled, finish, root } = openFiles();
  const note = 'Web/carpeta/nota.txt';
  async function beginSave(text: string) {
    const { ver } = await ask('read', note);
    // The promise is wrapped in an object because an async function would otherwise wait for it.
    // So `await beginSave` returns when the save has been asked for, not when it is done.
    return { saving: ask('write', note, { ver, b64: Buffer.from(text).toString('base64') }) };
  }
  await beginSave('antes');
  // An update waits, too, also for what comes meanwhile, and it may not come after all.
  const idle = settled();
  void ask('mkdir', 'Web/nueva');
  await idle;
  expect([fs.readFileSync(join(root, note), 'utf8'), fs.existsSync(join(root, 'Web/nueva'))]).toEqual(['antes', true]);
  const { saving } = await beginSave('nuevo');
  const quit = finish();
  // The save was asked for before `finish`, so it may end; this listing came after it and is
  // refused.
  expect(await ask('list')).toMatchObject({ ok: false });
  await quit;
  // The replaced text was parked here during the save. An empty folder shows that the quit also
  // waited for its move to the trash.
  expect(fs.readdirSync(join(root, '.zuv', 'tmp-web'))).toEqual([]);
  expect(await saving).toMatchObject({ ok: true, anterior: expect.stringContaining('papelera-web') });

  const clock = manualClock();
  const { application, hangs } = slowDisk();
  const stuck = openFiles({ clock, application });
  void stuck.ask('list');
  await hangs();
  const late = stuck.finish();
  // The thread still hangs, so `finish` can resolve only by its own limit, which the clock reaches
  // here.
  await clock.advance(30_000);
  await late;
});

test('an engine without python3 says at its start what its web server cannot do', () => {
  const print = vi.spyOn(console, 'error').mockReturnValue();
  openFiles({
    fs: watchedFs(({ name, path }) => {
      // Fails just the access check of the interpreter; other calls go through to the disk.
      if (name === 'access' && path === PYTHON) throw systemError('ENOENT');
    }),
  });
  expect(print.mock.calls).toEqual([[expect.stringContaining('falta /usr/bin/python3')]]);
  print.mockRestore();
});

test('a thread that dies or is ended answers what it was asked', async () => {
  const { folder } = createWorld();
  fs.writeFileSync(
    join(folder, 'relay-files.cjs'),
    "require('node:worker_threads').parentPort.on('message', ({ a }) => a.op === 'die' && process.exit());",
  );
  // This script answers nothing, and `process.exit` in a worker ends only that thread. So each
  // answer below must come from the side that asked.
  const { ask, end } = openFiles({ application: folder });
  const interrupted = { ok: false, error: 'la operación de archivos se interrumpió: vuelve a intentarlo' };
  expect(await Promise.all([ask('wait'), ask('die')])).toEqual([interrupted, interrupted]);
  // Asked after the first thread died and still open when `end` is called; the request after `end`
  // gets the same answer instead of hanging.
  const waiting = ask('wait');
  end();
  expect([await waiting, await ask('wait')]).toEqual([interrupted, interrupted]);
});
