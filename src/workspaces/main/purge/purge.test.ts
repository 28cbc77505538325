/*
 * Runs the purge stages, the finishing at start and the sweep through their entry points against
 * real files, then compares whole trees, journals and answers with what should be left. Each test
 * begins with `startPurge`; passing the same `world` to it again plays a restart, since only what
 * lies on disk carries over. A `see` hook watches file system calls by name and path, and throws a
 * system error where a test wants a step to fail. Calling `ask` with no options is the page's
 * single request, while an options object asks for one stage. Waiting for turns and processes
 * depends on a clock that the tests advance by hand.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { systemError } from '../../../../test/faults.ts';
import { put, treeOf } from '../../../../test/files.ts';
import { formerName, historyLine, sessionId, startPurge } from '../../../../test/purge.ts';
import type { World } from '../../../../test/world.ts';
import { encodeProj } from '../links/index.ts';
import type { TurnFolders } from '../ports.ts';
import { dataRoot } from '../root.ts';

type Started = ReturnType<typeof startPurge>;

/**
 * What a stage answers on success while the record says the folder has left its place. Once the
 * emptying has dropped the record, the answer is a bare `{ ok: true }`.
 */
const MOVED = { ok: true, movida: true };
const NOT_FROM_HERE = 'esa carpeta no se borra desde aquí';
/**
 * Unlike the text above, which `entryRefusal` gives from the path's text alone, this one comes
 * from `wsCarpetaSegura`, which resolves the path on disk.
 */
const LINKED = 'esa carpeta tiene un enlace simbólico en su ruta: no se borra';

/** Lets the hand-driven clock run until the answer is there. */
async function driven<T>({ context }: Started, answer: Promise<T>): Promise<T> {
  let settled = false;
  void answer.finally(() => {
    settled = true;
  });
  while (!settled) {
    // The real pause lets file operations and child processes progress; advancing the clock alone
    // would not give them time.
    await new Promise((resolve) => setTimeout(resolve, 5));
    await context.clock.advance(300);
  }
  return answer;
}

describe('refusals', () => {
  // `ROOT` stands for the world's root. A path must equal its own resolved form: `ROOT/my_app/..`
  // resolves to the root and gives `is_root`, while `ROOT/my_app/` resolves to a valid folder but
  // differs from the text, so it is refused. `ROOT-backup` shares the root's prefix without lying
  // below it. The two paths through `out` pass the textual check and fail only when links are
  // resolved.
  test.each([
    ['', 'no folder'],
    ['ROOT', 'is_root'],
    ['ROOT/my_app/..', 'is_root'],
    ['ROOT/my_app/', NOT_FROM_HERE],
    ['ROOT/my_app2/../my_app', NOT_FROM_HERE],
    ['my_app', NOT_FROM_HERE],
    ['ROOT-backup', NOT_FROM_HERE],
    ['ROOT/.zuv', NOT_FROM_HERE],
    ['ROOT/.zuv/skills', NOT_FROM_HERE],
    ['ROOT/my_app/out', LINKED],
    ['ROOT/my_app/out/.zuv', LINKED],
  ])('%j changes nothing', async (path, error) => {
    const started = startPurge();
    expect(await started.ask(undefined, path.replace('ROOT', started.world.root))).toEqual({ ok: false, error });
    started.expectUntouched();
  });

  test('a root or a trash behind a link', async () => {
    const { world, ask, trash, neighbour, folder, files, wsPapeleraBarre } = startPurge();
    // The trash itself is a link into the neighbour, so both a move and a sweep through it would
    // touch another workspace's files.
    put(trash, { '': `-> ${neighbour}` });
    expect(await ask()).toEqual({ ok: false, error: 'la papelera de espacios no es una carpeta normal' });
    await wsPapeleraBarre();
    put(world.home, { alias: `-> ${world.root}` });
    // The folder still lies below the real root, so `entryRefusal` gets as far as its last check,
    // where the root's real path differs from the configured one.
    dataRoot.zuvRootPath = join(world.home, 'alias');
    expect(await ask()).toEqual({ ok: false, error: 'la carpeta de datos tiene un enlace simbólico en su ruta' });
    expect([treeOf(folder), fs.readdirSync(neighbour)]).toEqual([files, ['.zuv']]);
  });

  // The first two texts are valid JSON of the wrong shape, a record where a list belongs and the
  // reverse. The third is cut off, so `JSON.parse` throws and only a part of its message is
  // compared.
  test.each([
    ['ws-purgadas.json', '{}', 'ws-purgadas.json no tiene la forma esperada'],
    ['ws-purgas-motor.json', '[]', 'ws-purgas-motor.json no tiene la forma esperada'],
    ['ws-purgas-motor.json', '{"/a":{"cwds', 'JSON'],
  ])('%s holding %s stops every stage and the sweep, and stays', async (name, text, error) => {
    const started = startPurge();
    const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
    onTestFinished(() => logged.mockRestore());
    put(started.world.profile, { [name]: text });
    put(started.trash, { '1-ab/a': 'x' });
    // In order: the page's request, a move, a release and an emptying.
    for (const options of [undefined, {}, { liberar: true }, { vaciar: true }]) {
      expect(await started.ask(options)).toEqual({ ok: false, error: expect.stringContaining(error) });
    }
    await started.finishInterrupted();
    await started.wsPapeleraBarre();
    expect(logged).toHaveBeenCalledOnce();
    // The broken file keeps its text, so nothing it still holds is overwritten, and even a
    // leftover that no purge owns stays in the trash meanwhile.
    expect([treeOf(started.world.profile), treeOf(started.trash)]).toEqual([{ [name]: text }, { '1-ab/a': 'x' }]);
    expect(treeOf(started.folder)).toEqual(started.files);
  });
});

describe('the stages', () => {
  test('a move closes the path and keeps the files, until the release and the emptying', async () => {
    const { world, folder, neighbour, ask, trash, claude, cliAfter } = startPurge();
    // Only the first lies inside the folder. The neighbour must be filtered out by
    // `addWorkingFolders`, or its transcripts would count as this folder's.
    const cwds = [join(folder, 'sub'), neighbour];
    put(claude, { [`projects/${encodeProj(join(folder, 'sub'))}/memory`]: 'x' });
    expect(await ask({ cwds })).toEqual(MOVED);
    expect(treeOf(claude)).toEqual(cliAfter);
    const record = JSON.parse(fs.readFileSync(join(world.profile, 'ws-purgas-motor.json'), 'utf8'))[folder];
    const [stamp] = record.destinos;
    expect(stamp).toMatch(/^\d+-[0-9a-f]{12}$/);
    // Comparing entries instead of objects also checks the key order, which matters because `put`
    // compares records as JSON text. The second transcripts entry, `-t1`, exists because of the
    // working folder `sub`.
    expect(Object.entries(record)).toEqual([
      ['cwds', [folder, cwds[0]]],
      ['destinos', [stamp, `${stamp}-t0`, `${stamp}-t1`]],
      ['sids', [sessionId(1), sessionId(2)]],
      ['movida', true],
    ]);

    // A restart must leave this purge alone: the record has no `completar`, since whoever asked
    // for the move will ask for the rest, and the sweep must spare entries that a record owns.
    const next = startPurge({ world });
    await next.finishInterrupted();
    await next.wsPapeleraBarre();
    expect(treeOf(join(trash, stamp))).toEqual(next.files);
    put(folder, { 'new/a': '' });
    put(world.home, { alias: `-> ${folder}/new` });
    // The closed path covers a trailing slash, a file that does not exist, and a link from outside
    // that leads in. The first two match by text, the alias only by its real path.
    const asked = [`${folder}/`, join(folder, 'a'), join(world.home, 'alias'), neighbour];
    expect(asked.map(next.wsPurgadaContiene)).toEqual([true, true, true, false]);
    fs.rmSync(folder, { recursive: true });
    // `liberar` is looked at first, so with both flags set only the release runs. The three trash
    // entries are therefore still there on the next line.
    expect(await next.ask({ liberar: true, vaciar: true })).toEqual(MOVED);
    expect([next.wsPurgadaContiene(folder), fs.readdirSync(trash).length]).toEqual([false, 3]);
    expect(await next.ask({ vaciar: true })).toEqual({ ok: true });
    next.expectPurged();
  });

  test('the page’s one request deletes for good, and again for a new workspace at that path', async () => {
    const started = startPurge();
    // The second round deletes a new folder at the same path, so nothing left over from the first
    // may make the purge believe that its work is already done.
    for (const _time of [1, 2]) {
      expect(await started.ask()).toEqual(MOVED);
      started.expectPurged();
      put(started.folder, started.files);
      expect(started.wsPurgadaContiene(started.folder)).toBe(false);
    }
  });

  test('a file that will not go is reported, leaves the path open, and goes at the next start', async () => {
    const { world, folder, ask, wsPurgadaContiene, claude } = startPurge({
      see({ name, path }) {
        // `out` is already inside the trash when its deletion fails, which is why the answer
        // carries both `ok: false` and `movida: true`.
        if (name === 'unlink' && path.endsWith('/out')) throw systemError('EPERM');
      },
    });
    expect(await ask()).toEqual({
      ok: false,
      movida: true,
      error: expect.stringMatching(/^no se pudo borrar .*: EPERM$/),
    });
    expect(wsPurgadaContiene(folder)).toBe(false);
    // A new workspace and its transcripts take the old path before the restart. Finishing the old
    // purge must empty the trash and drop the record without touching either of them.
    put(folder, { new: 'x' });
    put(claude, { [`projects/${encodeProj(folder)}/new`]: 'x' });
    const cli = treeOf(claude);
    const next = startPurge({ world });
    await next.finishInterrupted();
    expect([treeOf(folder), treeOf(claude), treeOf(next.trash), next.journals()]).toEqual([
      { new: 'x' },
      cli,
      {},
      '[]{}',
    ]);
  });

  test('such a file does not stand in the way of deleting a new workspace at that path', async () => {
    const { folder, ask, trash, journals, world } = startPurge({
      see({ name, path }) {
        if (name === 'unlink' && path.endsWith('/out')) throw systemError('EPERM');
      },
    });
    // The second request finds nothing at the path, only the entry that still cannot be deleted,
    // and has to report the same failure.
    for (const _time of [1, 2]) expect(await ask()).toMatchObject({ ok: false, movida: true });
    put(folder, { new: 'x' });
    expect(await ask()).toEqual(MOVED);
    // The new folder goes and the journals are empty although the old entry is still stuck. It
    // then belongs to no record, so the sweep of the next start removes it.
    expect([fs.existsSync(folder), journals()]).toEqual([false, '[]{}']);
    await startPurge({ world }).wsPapeleraBarre();
    expect(treeOf(trash)).toEqual({});
  });

  // EXDEV on the rename makes `takeAway` mark the record `enSitio` and delete the folder where it
  // stands. When that is cut short, the mark stays on disk and the page gets `aMedias` instead of
  // `movida`.
  test.each([false, true])('on another device the folder is deleted in place; cut short: %s', async (cut) => {
    const started = startPurge({
      see({ name, path, to }) {
        if (name === 'rename' && to?.includes('papelera')) throw systemError('EXDEV');
        if (cut && name === 'unlink' && path.endsWith('/out')) throw systemError('EIO');
      },
    });
    const halfway = { ok: false, aMedias: true, error: 'no se pudo borrar my_app: EIO' };
    expect(await started.ask()).toEqual(cut ? halfway : MOVED);
    const next = startPurge({ world: started.world });
    await next.finishInterrupted();
    // A folder deleted halfway in place is not continued automatically: `moveFolder` refuses as
    // long as the mark stands, at the start and on request. The purge goes through once the
    // remains have been removed by hand.
    if (cut) {
      const error = 'un borrado de esa carpeta en su sitio quedó a medias: revísalo antes de seguir';
      expect(next.context.logError).toHaveBeenCalledWith(expect.stringContaining(error));
      expect(await next.ask()).toEqual({ ...halfway, error });
      fs.rmSync(next.folder, { recursive: true });
      expect(await next.ask()).toEqual(MOVED);
    }
    next.expectPurged();
  });

  test('the sweep takes leftovers, and never what a purge put there while it listed', async () => {
    const { context, ask, trash, neighbour, wsPapeleraBarre } = startPurge();
    // The link checks that the sweep removes the link itself and does not follow it into the
    // neighbour.
    put(trash, { '1-ab/a': 'x', link: `-> ${neighbour}` });
    const real = context.services.fs;
    const readdir = async (path: string, options?: never) => {
      // A complete move runs just before the trash is listed, so the listing already holds its
      // entries. A sweep that had looked up the owned entries before listing would take them for
      // leftovers and delete them.
      if (path === trash) await ask({});
      return fs.promises.readdir(path, options);
    };
    context.services.fs = { ...fs, promises: { ...fs.promises, readdir } } as unknown as typeof real;
    await wsPapeleraBarre();
    expect(fs.readdirSync(trash)).toEqual([expect.stringMatching(/-\w{12}$/), expect.stringMatching(/-t0$/)]);
    expect(fs.readdirSync(neighbour)).toEqual(['.zuv']);
  });
});

describe('a new start', () => {
  // Writes the journals as a deletion by the page leaves them when cut short: path closed, record
  // marked `completar`. The record has no `rootId`, so `recordsHere` accepts it whatever root is
  // open.
  function interrupted({ world, folder }: Started, record: object): void {
    put(world.profile, {
      'ws-purgadas.json': JSON.stringify([folder]),
      'ws-purgas-motor.json': JSON.stringify({ [folder]: { cwds: [folder], ...record, completar: true } }),
    });
  }

  test('does not begin a deletion that had moved nothing', async () => {
    const started = startPurge();
    // An entry name is stored before the rename, so a name with nothing behind it in the trash
    // means that the folder was not moved. The stored session must then not cost the CLI its state
    // either.
    interrupted(started, { destinos: ['1-ab'], sids: [sessionId(1)] });
    await started.finishInterrupted();
    started.expectUntouched();
  });

  test('finishes in a root that has moved, and spares a new folder of that name there', async () => {
    const started = startPurge();
    const { world, folder, trash, claude } = started;
    interrupted(started, { destinos: ['1-ab'] });
    fs.mkdirSync(trash, { recursive: true });
    // The folder is in the trash but the record lacks `movida`, as after a crash between the
    // rename and the save. The root then moves too, so the entry has to be found from the root in
    // use and not from the recorded folder path.
    fs.renameSync(folder, join(trash, '1-ab'));
    const moved = join(world.home, 'moved');
    fs.renameSync(world.root, moved);
    dataRoot.zuvRootPath = moved;
    put(moved, { 'my_app/new': 'x' });
    await started.finishInterrupted();
    expect(Object.keys(treeOf(moved))).toEqual(['my_app/new', `my_app2/.zuv/${sessionId(3)}.jsonl`]);
    expect([treeOf(claude), started.journals()]).toEqual([started.cliAfter, '[]{}']);
  });

  test('leaves a deletion in another data root until that one is open again', async () => {
    function open(id: string, world?: World) {
      const started = startPurge({ world });
      put(started.world.root, { '.zuv/root-id': id });
      dataRoot.rootId = id;
      return started;
    }
    const { context, world, folder, journals } = open('one');
    // Only the page's first step is invoked here. Its chat deletion does not follow, so the record
    // survives with the id of root `one`.
    await context.invoke('ws:purge', folder);
    const left = journals();
    const other = open('other', world);
    await other.finishInterrupted();
    await other.wsPapeleraBarre();
    // The record's `rootId` is `one` while the open root is `other`, so the start must neither
    // unlist the workspace nor alter the journals.
    expect([other.records.unlist.mock.calls, journals()]).toEqual([[], left]);

    const next = open('one', world);
    await next.finishInterrupted();
    // `finishInterrupted` does not wait for the chats: they are deleted in the background once the
    // conversation channel is there, and the record goes after that.
    await vi.waitFor(next.expectPurged, 15_000);
    expect(next.records.unlist).toHaveBeenCalledWith(folder);
  });

  test('finishes what the page could not: the workspace, its chats, and one word to the user', async () => {
    const first = startPurge();
    await first.context.invoke('ws:purge', first.folder);
    const next = startPurge({ world: first.world });
    next.records.unlist.mockReturnValue(['Tienda']);
    // The chats are deleted but not yet saved, so `settle` returns early and the record has to
    // stay for another start.
    next.records.chatsSaved.mockResolvedValueOnce(false);
    const finished = next.finishInterrupted();
    // Checked before awaiting, because the workspace must be unlisted and its name noted in the
    // synchronous part of `finishInterrupted`, before the page can read anything.
    expect([next.records.unlist.mock.calls, dataRoot.deletedAtStart]).toEqual([[[next.folder]], ['Tienda']]);
    await finished;
    await expect.poll(() => next.records.chatsSaved).toHaveBeenCalled();
    expect([next.records.deleteChats.mock.calls, next.journals()]).toEqual([
      [[next.folder]],
      expect.stringContaining(next.folder),
    ]);

    const last = startPurge({ world: first.world });
    await last.finishInterrupted();
    await vi.waitFor(last.expectPurged, 15_000);
    // The third start completes the purge without announcing the name a second time.
    expect(dataRoot.deletedAtStart).toEqual([]);
  });

  test.each<[string, (scene: Started) => unknown]>([
    ['a new folder has its path', ({ folder }) => put(folder, { new: 'x' })],
    ['the layout cannot be written', ({ records }) => records.unlist.mockReturnValue(undefined)],
  ])('deletes no chats when %s', async (_when, arrange) => {
    const first = startPurge();
    await first.context.invoke('ws:purge', first.folder);
    const next = startPurge({ world: first.world });
    arrange(next);
    await next.finishInterrupted();
    // Gives the background work a turn, since the absence of a call would prove nothing before it
    // could have run.
    await new Promise(setImmediate);
    expect(next.records.deleteChats).not.toHaveBeenCalled();
    // With a new folder at the path the old chats can no longer be told apart, so the record is
    // dropped. When the layout could not be written, the record stays and the next start tries
    // again.
    expect(next.journals() === '[]{}').toBe(fs.existsSync(next.folder));
  });

  test('takes no name in a journal for a path', async () => {
    const started = startPurge();
    // Joined unchecked to the trash or to the CLI's folders, these names would lead to the
    // neighbour and to a parent folder.
    interrupted(started, { destinos: ['../../my_app2'], sids: ['..', sessionId(1)], movida: true });
    fs.rmSync(started.folder, { recursive: true });
    await started.finishInterrupted();
    await vi.waitFor(started.expectPurged, 15_000);
  });
});

describe('what works in the folder', () => {
  function withTurns() {
    const folders = new Map<string, string>();
    // `ended` has its folder inside the workspace but is not live, and `neighbour` is live
    // elsewhere, so `inner` is the one turn to stop. The `abort` mock ends nothing; a test ends
    // the turn by removing it from `live`.
    const live = new Set(['inner', 'neighbour']);
    const abort = vi.fn<TurnFolders['abort']>();
    const started = startPurge({ turns: { folders: () => folders, isLive: (id) => live.has(id), abort } });
    const { folder, neighbour } = started;
    folders.set('inner', join(folder, 'sub')).set('ended', folder).set('neighbour', neighbour);
    return { ...started, live, abort };
  }

  test('its turns are stopped first; a second move shares the answer and a release waits', async () => {
    const started = withTurns();
    const { ask, folder, claude } = started;
    put(claude, { [`projects/${encodeProj(join(folder, 'sub'))}/memory`]: 'x' });
    // The second move has the same stage and folder as the first and gets its running promise. The
    // release waits for the move; run at once, it would open the path while the turn is still
    // being stopped.
    const answers = Promise.all([ask({}), ask({}), ask({ liberar: true })]);
    await started.context.clock.advance(19_000);
    expect(started.abort.mock.calls).toEqual([['inner', 'se borró su espacio de trabajo']]);
    expect([started.wsPurgadaContiene(folder), treeOf(folder)]).toEqual([true, started.files]);
    started.live.delete('inner');
    expect(await driven(started, answers)).toEqual([MOVED, MOVED, MOVED]);
    // The request named no working folders, so the transcripts of `sub` go only because the
    // running turn's folder was added to the record.
    expect([started.wsPurgadaContiene(folder), treeOf(claude)]).toEqual([false, started.cliAfter]);
  });

  test('a turn that does not stop leaves the page’s workspace whole and open', async () => {
    const started = withTurns();
    expect(await driven(started, started.ask())).toEqual({ ok: false, error: 'sus agentes aún no se han parado' });
    started.expectUntouched();
  });

  test('a folder that became a link while its turns were stopping is not moved', async () => {
    const started = withTurns();
    const { folder, neighbour } = started;
    const answer = started.ask();
    // Swaps the folder for a link during the wait. `wsCarpetaSegura` therefore runs again right
    // before the rename, with no waiting in between.
    fs.renameSync(folder, `${folder}3`);
    fs.symlinkSync(neighbour, folder);
    started.live.delete('inner');
    expect(await driven(started, answer)).toEqual({ ok: false, error: LINKED });
  });

  describe.runIf(process.platform === 'linux')('of processes', () => {
    const MARK = { ZUV_RUN: '4f0a' };

    /** Starts a program in the folder. It is at work once it prints something. */
    async function workIn({ world }: Started, cwd: string, script: string, mark = {}) {
      fs.mkdirSync(cwd, { recursive: true });
      const child = spawn('sh', ['-c', script], { cwd, env: { ...world.env, ...mark }, detached: true });
      onTestFinished(() => void child.kill('SIGKILL'));
      // The scripts print only after setting their trap, so the first output also proves that the
      // deaf one ignores TERM from then on.
      await once(child.stdout, 'data');
      return child;
    }

    test('those of agents end, also when they are deaf to TERM, and nobody else’s', async () => {
      const started = startPurge();
      const { folder, neighbour } = started;
      const wait = 'echo; read line';
      const doomed = [
        await workIn(started, folder, wait, MARK),
        await workIn(started, join(folder, 'removed'), `trap "" TERM; ${wait}`, MARK),
      ];
      const spared = [
        await workIn(started, folder, wait),
        // An agent has opened it, and its user may have gone on in it.
        await workIn(started, folder, `ZUV_RUN=4f0a script -qc '${wait}' /dev/null; exit`),
        await workIn(started, neighbour, wait, MARK),
        await workIn(started, `${folder} (deleted)`, wait, MARK),
      ];
      // Linux reports the working folder of such a process with ` (deleted)` after its path. The
      // process must still be found, while the spared one in a real folder of that name must not
      // be confused with it.
      fs.rmdirSync(join(folder, 'removed'));
      // The application itself may have been started there.
      const checkout = process.cwd();
      onTestFinished(() => process.chdir(checkout));
      process.chdir(folder);
      // The listeners are attached before the request, since an exit that happened earlier would
      // be missed. Element 1 of the event is the signal.
      const ends = doomed.map(async (child) => (await once(child, 'exit'))[1]);
      const answer = await driven(started, started.ask());
      expect(await Promise.all(ends)).toEqual(['SIGTERM', 'SIGKILL']);
      // The hand-driven wait can be over before a busy machine has carried out the kill.
      expect(answer.ok ? answer : await started.ask()).toEqual(MOVED);
      expect(spared.map(({ exitCode, signalCode }) => exitCode ?? signalCode)).toEqual([null, null, null, null]);
      started.expectPurged();
    });

    test('a program of the user that goes on writing there keeps nothing from being deleted', async () => {
      const started = startPurge();
      const { folder } = started;
      // Creates files named 1, 2, 3 and so on until a write fails because the folder is gone. The
      // loop then ends with status 0, which shows below that these programs stopped by themselves
      // and were not killed.
      const write = 'echo; while echo > "$((n += 1))"; do sleep 0.001; done 2> /dev/null';
      const places = ['logs', 'cache', 'dist/a', 'dist/b'].map((name) => join(folder, name));
      const writers = await Promise.all(places.map((place) => workIn(started, place, write)));
      const ends = writers.map((child) => once(child, 'exit'));
      expect(await started.ask()).toEqual(MOVED);
      started.expectPurged();
      expect(await Promise.all(ends)).toEqual(places.map(() => [0, null]));
    });
  });
});

describe('what others use', () => {
  test('a link into another workspace goes, but its sessions stay', async () => {
    const { ask, claude, folder, neighbour, cliAfter } = startPurge();
    fs.unlinkSync(join(claude, 'projects', formerName(folder)));
    put(claude, { [`projects/${formerName(folder)}`]: `-> ${folder}/out/.zuv` });
    // The neighbour is linked only afterwards, so that nothing else speaks for its sessions.
    const theirLink = join(claude, 'projects', encodeProj(neighbour));
    // With this link in place the neighbour's sessions would be spared for that reason, and the
    // test would not show that a link through `out` gives no claim to them.
    fs.unlinkSync(theirLink);
    expect(await ask()).toEqual(MOVED);
    fs.symlinkSync(join(neighbour, '.zuv'), theirLink);
    expect(treeOf(claude)).toEqual({ ...cliAfter, [`file-history/${sessionId(1)}`]: 'ours' });
    expect(fs.readdirSync(join(neighbour, '.zuv'))).toHaveLength(1);
  });

  // `my/app` and `my_app` share one project name, so the transcripts may belong to either. For the
  // caller's case the other folder is not created on disk, leaving `otros` as the only sign of it.
  test.each(['the caller', 'the disk'])(
    'transcripts stay when %s tells of a folder with the same name',
    async (who) => {
      const { world, ask, claude, folder } = startPurge();
      const namesake = join(world.root, 'my/app');
      if (who === 'the disk') put(namesake, { a: '' });
      expect(await ask(who === 'the disk' ? undefined : { otros: [namesake] })).toEqual(MOVED);
      expect(fs.readdirSync(join(claude, 'projects', encodeProj(folder)))).toHaveLength(1);
      expect(fs.readdirSync(join(claude, 'todos'))).toHaveLength(2);
      expect(fs.readdirSync(join(claude, 'file-history'))).toEqual([]);
    },
  );

  test('a link that a folder with the same name writes through goes, but the sessions behind it stay', async () => {
    const { world, ask, claude, cliBefore } = startPurge();
    const folder = join(world.root, 'web app');
    const theirs = { [`file-history/${sessionId(4)}`]: 'theirs' };
    // `web app` and `web.app` share a project name too. The link leads into the deleted folder and
    // would dangle, so it goes, but session 4 may be the other folder's work and keeps its file
    // history.
    put(world.root, { [`web app/.zuv/${sessionId(4)}.jsonl`]: 'theirs', 'web.app/a': '' });
    put(claude, { ...theirs, [`projects/${encodeProj(folder)}`]: `-> ${folder}/.zuv` });
    expect(await ask(undefined, folder)).toEqual(MOVED);
    expect(treeOf(claude)).toEqual({ ...cliBefore, ...theirs });
  });

  test('deleting a copy of a workspace spares the sessions of the original', async () => {
    const { ask, claude, folder, cliAfter } = startPurge();
    put(claude, { [`projects/${encodeProj(folder)}.pre-zuv-1/${sessionId(1)}.jsonl`]: 'set aside by a link' });
    // Session 3 is the neighbour's, as if this folder had been copied from it. Finding its
    // transcript here must not delete state that the original still uses.
    put(folder, { [`.zuv/${sessionId(3)}.jsonl`]: 'theirs' });
    expect(await ask()).toEqual(MOVED);
    expect(treeOf(claude)).toEqual(cliAfter);
  });

  test.each(['server', 'page'])('a retry by the %s spares a new workspace at that path', async (who) => {
    const first = startPurge({
      see({ name, path }) {
        // The failure comes after the folder and its transcripts have been moved but before the
        // history is cleaned.
        if (name === 'readdir' && path.endsWith('todos')) throw systemError('EIO');
      },
    });
    const { world, folder, claude } = first;
    const error = 'no se pudieron leer sus listas del CLI';
    expect(await first.ask(who === 'page' ? undefined : {})).toEqual({ ok: false, error, movida: true });
    const theirs = { [`projects/${encodeProj(folder)}/${sessionId(4)}.jsonl`]: 'new' };
    put(folder, { new: 'x' });
    put(claude, theirs);
    // The server names the new workspace in `otros`; for the page, a folder standing at the path
    // of a finished move says the same.
    expect(await startPurge({ world }).ask(who === 'page' ? undefined : { otros: [folder] })).toEqual(MOVED);
    expect(treeOf(folder)).toEqual({ new: 'x' });
    // The history keeps its old lines as well, because by path alone they cannot be told from
    // those of the new workspace.
    expect(treeOf(claude)).toEqual({ ...first.cliAfter, ...theirs, 'history.jsonl': first.cliBefore['history.jsonl'] });
  });

  test('other history lines stay byte for byte, also one written meanwhile, under two purges at once', async () => {
    let late = historyLine('/late');
    const { world, ask, claude, folder, neighbour } = startPurge({
      // The draft's chmod comes just before `rewrite` checks whether the history changed, so this
      // append forces a second try. Emptying `late` afterwards lets that try succeed.
      see({ name }) {
        if (name !== 'chmod') return;
        fs.appendFileSync(history, late);
        late = '';
      },
    });
    const history = join(claude, 'history.jsonl');
    put(world.root, { 'añil/a': '' });
    // Lines that name no purged project: an empty one, the neighbour's, a JSON list ending in a
    // carriage return, a numeric project, and broken text with the byte 0xff. Decoding that byte
    // as UTF-8 and writing it back would change it.
    const kept = Buffer.concat([
      Buffer.from(`\n${historyLine(neighbour)}[1]\r\n{"project":7}\nnot `),
      Buffer.of(0xff, 10),
    ]);
    const second = join(world.root, 'añil');
    fs.writeFileSync(
      history,
      Buffer.concat([Buffer.from(historyLine(`${folder}/sub`)), kept, Buffer.from(historyLine(second))]),
    );
    // Group write is a bit that the process's umask commonly removes from new files, so it
    // survives only through the explicit chmod of the draft.
    fs.chmodSync(history, 0o660);
    expect(await Promise.all([ask(), ask(undefined, second)])).toEqual([MOVED, MOVED]);
    expect(fs.readFileSync(history)).toEqual(Buffer.concat([kept, Buffer.from(historyLine('/late'))]));
    expect(fs.statSync(history).mode & 0o777).toBe(0o660);
  });
});
