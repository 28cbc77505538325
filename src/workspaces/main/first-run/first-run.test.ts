/*
 * Runs `primeraVez` from start to end on a made-up Mac disk and checks three things: the folder it
 * answers, the texts it showed, and what is left on disk. `setUp` builds that disk from a `Disk`
 * record. Its `run` then feeds one list of steps to the folder picker and the message boxes in the
 * order in which they open, so a step list has to follow the exact sequence of dialogs. A step
 * that is a function changes the disk while a dialog is open, and a `see` callback that throws
 * makes one file operation fail. Each test calls `setUp` for itself.
 */
import * as fs from 'node:fs';
import { dirname } from 'node:path';
import { describe, expect, test } from 'vitest';
import { type FileOperation, systemError } from '../../../../test/faults.ts';
import { filesIn, put } from '../../../../test/files.ts';
import { MAC_HOME as HOME, macContext, MAC_PROFILE as PROFILE } from '../../../../test/mac.ts';
import { primeraVez } from './index.ts';

/** What stands at each path: a file's text, "dir" for a folder, or "-> path" for a link. */
type Disk = Record<string, string>;

/** A picked folder (null cancels), a button's label, or something that happens while the next dialog is open. */
type Step = string | null | (() => void);

const WORK = `${HOME}/Work`;
const DOCUMENTS = `${HOME}/Documents`;
const ICLOUD = `${HOME}/Library/Mobile Documents/com~apple~CloudDocs`;
/**
 * The sentence expected whenever the commit finds that the folder is no longer what it was when it
 * was chosen.
 */
const CHANGED = 'la carpeta cambió mientras elegías: vuelve a elegirla';

/**
 * An id file alone makes a sound root: its parent `.zuv` is created with it, and one valid marker
 * is all that `hasSoundData` needs.
 */
const rootAt = (path: string, id = 'zuv-1'): Disk => ({ [`${path}/.zuv/root-id`]: id });
/**
 * A profile that used a root with the id `zuv-1`. It creates nothing at `path`, so the root counts
 * as lost unless the test adds it.
 */
const recorded = (path: string): Disk => ({ [`${PROFILE}/zuv-root`]: path, [`${PROFILE}/zuv-root-id`]: 'zuv-1' });
/**
 * The whole profile after an adoption. Compared with `toEqual`, it also proves that no
 * `zuv-root-moved` note was left, unless a test adds one to the expectation.
 */
const pointingAt = (root: string, id = 'zuv-1') => ({
  'zuv-root': root,
  'zuv-root-folder': expect.any(String),
  'zuv-root-id': id,
  'zuv-root-known': root,
});

/**
 * `see` is told of file operations before they take effect, so an error thrown there stands for a
 * refusal by the system.
 */
function setUp(disk: Disk, see?: (operation: FileOperation) => void) {
  const context = macContext(see);
  const { at, shell } = context;
  const said: string[] = [];

  function add(entries: Disk): void {
    for (const [path, what] of Object.entries(entries)) {
      // Parents are made for every entry, so a `Disk` lists only what matters. The function is
      // also used in the middle of a run, where the folders may exist already.
      fs.mkdirSync(at(what === 'dir' ? path : dirname(path)), { recursive: true });
      // The target goes through `at` too; otherwise the link would lead out of the test's disk to
      // the real path of that name.
      if (what.startsWith('-> ')) fs.symlinkSync(at(what.slice(3)), at(path));
      else if (what !== 'dir') put(at('/'), { [path]: what });
    }
  }

  /** When the steps run out, every dialog is dismissed, which ends in a quit. */
  function run(...steps: Step[]) {
    // Gives the next answer. A function among the steps is run first and the step after it answers
    // the same dialog, so `mountOwn, 'Reintentar'` changes the disk and then presses the button.
    function next(): string | null {
      const step = steps.shift() ?? null;
      if (typeof step !== 'function') return step;
      step();
      return next();
    }
    shell.dialogs.pickFolder.mockImplementation(async () => next());
    // Records the text before taking a step, so boxes that are dismissed count in `said` as well.
    // Message and detail are joined by ` | `, which the expected texts repeat.
    shell.dialogs.message.mockImplementation(async ({ message, detail, buttons, cancelId }) => {
      said.push(detail ? `${message} | ${detail}` : message);
      const label = next();
      // A null step dismisses the box. A label that the box does not have gives -1, which is no
      // button's index.
      return label ? buttons.indexOf(label) : cancelId;
    });
    return primeraVez(context, { ensureGlobalSkills() {} });
  }

  add(disk);
  /** What tells the next start which root is in use. */
  const profile = () =>
    Object.fromEntries(Object.entries(filesIn(at(PROFILE))).filter(([name]) => name !== 'known-workspaces.json'));
  // The mask drops the file type bits and leaves the permissions, such as 0o700.
  const modeOf = (path: string) => fs.statSync(at(path)).mode & 0o777;
  // The names are listed besides the files because a folder that was created and left empty would
  // not show in the contents. Permissions are not part of it; a test that cares compares `modeOf`
  // too.
  const everything = () => ({ names: fs.readdirSync(at('/'), { recursive: true }).sort(), files: filesIn(at('/')) });
  return { context, at, add, run, said, profile, modeOf, everything };
}

describe('a picked folder', () => {
  // `Telvano` is a folder with contents and `Telvano 2` is a file, so `destino` passes over both
  // and the third name is the first free one.
  const taken = { [`${DOCUMENTS}/Telvano/letter`]: 'x', [`${DOCUMENTS}/Telvano 2`]: 'a file' };

  // The cases follow the branches of `destino`. An empty folder becomes the root itself, and
  // `.DS_Store` does not count as contents. A special folder or a disk gets a folder inside even
  // when it is empty, and the home folder even when it holds a sound root.
  test.each<[string, Disk, string, string]>([
    ['that is empty', { [`${WORK}/.DS_Store`]: '' }, WORK, WORK],
    ['with contents', { [`${WORK}/letter`]: 'x' }, WORK, `${WORK}/Telvano`],
    ['that is the home folder, even as a root', rootAt(HOME), HOME, `${HOME}/Telvano`],
    ['that is special', { [`${HOME}/DESKTOP`]: 'dir' }, `${HOME}/DESKTOP`, `${HOME}/DESKTOP/Telvano`],
    ['that is a disk', { '/Volumes/USB': 'dir' }, '/Volumes/USB', '/Volumes/USB/Telvano'],
    ['with an empty one inside', { [`${DOCUMENTS}/Telvano`]: 'dir' }, DOCUMENTS, `${DOCUMENTS}/Telvano`],
    ['whose first names are taken', taken, DOCUMENTS, `${DOCUMENTS}/Telvano 3`],
  ])('%s gets a new private root', async (_name, disk, picked, root) => {
    const { context, at, run, said, profile, modeOf } = setUp(disk);
    // An empty `said` shows that the picker was the only dialog.
    expect([await run(picked), said]).toEqual([root, []]);
    const data = filesIn(at(`${root}/.zuv`));
    expect(data).toEqual({ 'mac-2745-root': String(context.clock.now()), 'root-id': expect.stringMatching(/^zuv-/) });
    expect(profile()).toEqual(pointingAt(root, data['root-id']));
    // Root and data folder are open to their owner alone, and the marker file can be read by
    // nobody else.
    expect(['', '/.zuv', '/.zuv/mac-2745-root'].map((name) => modeOf(root + name))).toEqual([0o700, 0o700, 0o600]);
    // Nothing with this prefix may remain anywhere on the disk after the adoption.
    expect(fs.readdirSync(at('/'), { recursive: true }).join()).not.toContain('.qor-prueba-');
  });

  // The last two roots have no id: one has only the local marker, the other only the exported
  // state. Both are accepted by `hasSoundData` and receive an id during adoption.
  test.each<[string, Disk, string, string]>([
    ['a root', rootAt(WORK), WORK, WORK],
    ['a disk that is a root', rootAt('/Volumes/USB'), '/Volumes/USB', '/Volumes/USB'],
    ['the folder around a root', rootAt(`${DOCUMENTS}/Telvano`), DOCUMENTS, `${DOCUMENTS}/Telvano`],
    ['a root with only the marker', { [`${WORK}/.zuv/mac-2745-root`]: '1' }, WORK, WORK],
    ['an export copy from another system', { [`${WORK}/.zuv/zuv-state.json`]: '{}' }, WORK, WORK],
  ])('that is %s is adopted as it is', async (_name, disk, picked, root) => {
    const { at, run, modeOf } = setUp(disk);
    // A new root ends at 0o700, so 0o755 would reveal an adoption that treats an existing root
    // like a new one.
    fs.chmodSync(at(root), 0o755);
    const before = filesIn(at(root));
    expect([await run(picked), modeOf(root)]).toEqual([root, 0o755]);
    // `before` is spread last: an id that was there must be unchanged, and where there was none,
    // `root-id` is the only file that may be added.
    expect(filesIn(at(root))).toEqual({ '.zuv/root-id': expect.any(String), ...before });
  });

  // Occupies all 99 names that `ownNames` tries: `Telvano`, then `Telvano 2` up to `Telvano 99`.
  // With one name fewer the pick would succeed.
  const noFreeName = Object.fromEntries(
    Array.from({ length: 99 }, (_, index) => [`${WORK}/Telvano${index ? ` ${index + 1}` : ''}`, 'a file']),
  );
  const legacy = `${dirname(PROFILE)}/ZUV`;
  const damaged = 'Esa carpeta tiene un «.zuv» que no se puede usar';

  // The cases that expect `damaged` each break one condition of `hasSoundData`: no marker at all,
  // a `.zuv` that is a link, an id with spaces, a marker that is too large, a data folder that is
  // a link, and a data file that is a folder.
  test.each<[string, Disk, string]>([
    [WORK, {}, 'Esa carpeta no existe.'],
    [WORK, { [DOCUMENTS]: 'dir', [WORK]: `-> ${DOCUMENTS}` }, 'Elige una carpeta normal'],
    ['/', {}, 'no la raíz del disco'],
    ['/Users', {}, 'carpeta del sistema'],
    ['/private/tmp/x', { '/private/tmp/x': 'dir' }, 'carpeta del sistema'],
    [`${WORK}/x`, { '/usr/x': 'dir', [WORK]: '-> /usr' }, 'carpeta del sistema'],
    [PROFILE, {}, 'Esa carpeta es interna de la app'],
    [`${legacy}/x`, { [`${legacy}/x`]: 'dir' }, 'Esa carpeta es interna de la app'],
    [dirname(PROFILE), rootAt(dirname(PROFILE)), 'contiene datos internos de la app'],
    [WORK, { [`${WORK}/.zuv/conversations.json`]: '[]' }, damaged],
    [WORK, { ...rootAt(DOCUMENTS), [`${WORK}/.zuv`]: `-> ${DOCUMENTS}/.zuv` }, damaged],
    [WORK, rootAt(WORK, 'not an id'), damaged],
    [WORK, { ...rootAt(WORK), [`${WORK}/.zuv/mac-2745-root`]: 'x'.repeat(4097) }, damaged],
    [WORK, { ...rootAt(WORK), [`${WORK}/.zuv/skills`]: `-> ${HOME}` }, damaged],
    [WORK, { ...rootAt(WORK), [`${WORK}/.zuv/vault.enc`]: 'dir' }, damaged],
    [WORK, { [`${WORK}/Telvano/.zuv`]: 'dir' }, '«Telvano» tiene un «.zuv»'],
    [WORK, noFreeName, 'No hay sitio libre'],
    [`${WORK} `, { [`${WORK} `]: 'dir' }, 'espacios al principio o al final'],
  ])('is refused, with nothing changed: case %#, %s', async (picked, disk, refusal) => {
    const { context, run, said, everything } = setUp(disk);
    const before = everything();
    // The refusal is answered with another pick, the picker is cancelled, and the box about that
    // is answered with quit. Hence two texts and one exit with 0.
    await run(picked, 'Elegir otra carpeta', null, 'Salir');
    expect(said).toEqual([expect.stringContaining(refusal), expect.stringContaining('Tienes que elegir una carpeta')]);
    expect(everything()).toEqual(before);
    expect(context.shell.lifecycle.exit.mock.calls).toEqual([[0]]);
  });

  test('inside the profile is refused also by a way that no real path reveals, as a firmlink is', async () => {
    // With `realpath` failing, the picked path does not show that it leads into the profile. Its
    // ancestor `WORK` still has the device and inode of the profile, which is how `dentroId`
    // recognizes it.
    const { run, said } = setUp({ [`${PROFILE}/x`]: 'dir', [WORK]: `-> ${PROFILE}` }, ({ name, path }) => {
      if (name === 'realpath' && path.startsWith(WORK)) throw systemError('EIO');
    });
    await run(`${WORK}/x`);
    expect(said[0]).toContain('contiene datos internos de la app');
  });

  // The folder is empty, yet it is not taken itself: the root goes into `Telvano` inside it, after
  // the warning about the cloud.
  test("that is iCloud's own Documents folder gets a root inside", async () => {
    const { run } = setUp({ [`${ICLOUD}/Documents`]: 'dir' });
    expect(await run(`${ICLOUD}/Documents`, 'Usar igualmente')).toBe(`${ICLOUD}/Documents/Telvano`);
  });

  // The faults strike at different stages. The first becomes an ordinary refusal of the picked
  // folder. The second is a status that cannot be read, which throws up to the failure box. The
  // third stops `confirma` in `save`, because a file that cannot be read is not taken for an
  // absent one.
  test.each([
    ['mkdtemp', `${WORK}/.zuv/`, 'No se puede escribir en esa carpeta (EACCES): elige otra.'],
    ['lstat', WORK, 'No se pudo preparar esa carpeta. | EACCES'],
    ['open', `${PROFILE}/zuv-root-id`, 'no se puede leer zuv-root-id (EACCES): no se cambia nada'],
  ])('is not used when the %s of %s is denied', async (denied, place, text) => {
    const { run, said, profile } = setUp(rootAt(WORK), ({ name, path }) => {
      if (name === denied && path.startsWith(place)) throw systemError('EACCES');
    });
    await run(WORK);
    expect([said[0], profile()]).toEqual([expect.stringContaining(text), {}]);
  });

  // `Documents` counts as synced only when iCloud holds a `Documents` folder of its own; a
  // `Desktop` there says nothing about it. A `.stfolder` counts from a folder further up, and a
  // name that merely contains `Dropbox` does not count.
  test.each<[string, Disk, boolean]>([
    [`${ICLOUD}/x`, {}, true],
    [`${HOME}/Library/CloudStorage/Box/x`, {}, true],
    [`${HOME}/Dropbox (Personal)/x`, {}, true],
    [`${DOCUMENTS}/x`, { [`${ICLOUD}/Documents`]: 'dir' }, true],
    [`${DOCUMENTS}/x`, { [`${ICLOUD}/Desktop`]: 'dir' }, false],
    [`${WORK}/a/x`, { [`${WORK}/.stfolder`]: 'dir' }, true],
    [`${HOME}/Not Dropbox`, {}, false],
  ])('at %s with %j needs a word about the cloud: %s', async (picked, disk, synced) => {
    const { run, said } = setUp({ ...disk, [picked]: 'dir' });
    // When the folder is synced, the first warning is declined and the second accepted, which
    // makes two boxes. Otherwise the first pick is already the answer and the other steps stay
    // unused.
    expect(await run(picked, 'Elegir otra', picked, 'Usar igualmente')).toBe(picked);
    expect(said).toEqual(Array(synced ? 2 : 0).fill(expect.stringContaining('se sincroniza con la nube')));
  });
});

describe('a recorded root that is not there', () => {
  const LOST = '/Volumes/USB/Telvano';
  const missing = `No se encuentra tu carpeta de Telvano. | ${LOST}\n\nSi está en un disco externo o en la nube, conéctalo y pulsa «Reintentar». También puedes elegir otra carpeta.`;

  // The first retry finds nothing and repeats the question. The root appears while the second box
  // is open, so the second retry adopts it.
  test('is taken without the picker once its disk is back', async () => {
    const { context, add, run, said, profile } = setUp(recorded(LOST));
    expect(await run('Reintentar', () => add(rootAt(LOST)), 'Reintentar')).toBe(LOST);
    expect([said, profile()]).toEqual([[missing, missing], pointingAt(LOST)]);
    expect(context.shell.dialogs.pickFolder).not.toHaveBeenCalled();
  });

  // A wrong id is no proof. The right id is not enough either when the path is the home folder,
  // here spelled `later/..`, or a system folder. The first two lead to the picker, whose dismissal
  // gives the last text; the third repeats the announcement.
  test.each([
    [LOST, 'zuv-2', 'No se puede confirmar que esa carpeta sea la tuya.', 'Tienes que elegir'],
    [`${HOME}/later/..`, 'zuv-1', 'No se puede confirmar que esa carpeta sea la tuya.', 'Tienes que elegir'],
    ['/tmp/Telvano', 'zuv-1', 'carpeta del sistema', 'No se encuentra'],
  ])('is not taken when it comes back at %s as %s', async (path, id, refusal, next) => {
    const { add, run, said } = setUp(recorded(path));
    // The mocked exit returns, so a quit shows here as an undefined answer.
    expect(await run(() => add({ [`${HOME}/later`]: 'dir', ...rootAt(path, id) }), 'Reintentar')).toBeUndefined();
    expect(said.slice(1)).toEqual([expect.stringContaining(refusal), expect.stringContaining(next)]);
  });

  test('is announced too while its mount point is empty, or holds another root, and is taken once it is back', async () => {
    const { add, at, run, said } = setUp({ ...recorded(LOST), [`${PROFILE}/zuv-root-known`]: LOST, [LOST]: 'dir' });
    const mountAnother = () => add(rootAt(LOST, 'zuv-2'));
    const mountOwn = () => fs.writeFileSync(at(`${LOST}/.zuv/root-id`), 'zuv-1');
    // Each retry reads the state anew: empty at the first box, another root's id while the second
    // is open, the right id while the third is open. The text of the third box shows that the
    // announcement is refreshed between rounds.
    expect(await run('Reintentar', mountAnother, 'Reintentar', mountOwn, 'Reintentar')).toBe(LOST);
    expect(said).toEqual([
      expect.stringContaining('sin tus datos'),
      expect.stringContaining('sin tus datos'),
      expect.stringContaining('hay ahora otra'),
    ]);
  });

  // A denied status is not taken for a missing folder: the text names the error code, and a retry
  // that changes nothing shows it again.
  test('is announced as unreachable when its status is denied, and the user may quit', async () => {
    const { context, run, said } = setUp(recorded(LOST), ({ path }) => {
      if (path === LOST) throw systemError('EPERM');
    });
    await run('Reintentar', 'Salir');
    expect(said).toEqual(Array(2).fill(expect.stringMatching(/^No se puede abrir .* \(EPERM\)\..*Privacidad/s)));
    expect(context.shell.lifecycle.exit.mock.calls).toEqual([[0]]);
  });

  // `Telvano` is free on this disk, but it is the path of the lost root. `destino` skips it, so
  // the new root becomes `Telvano 2`.
  test('keeps its name from a new folder', async () => {
    const { run } = setUp({ ...recorded(LOST), '/Volumes/USB': 'dir' });
    expect(await run('Elegir carpeta', '/Volumes/USB')).toBe(`${LOST} 2`);
  });

  // The recorded id is `zuv-1`. A picked root with that id is the lost one at another path, and
  // both notes keep the old path; with `zuv-2` it merely takes its place.
  test.each([
    ['zuv-1', { 'zuv-root-moved': LOST, 'zuv-root-moved-convs': LOST }],
    ['zuv-2', {}],
  ])('has moved only when the picked root has its id: %s', async (id, notes) => {
    const { run, profile } = setUp({ ...recorded(LOST), ...rootAt(WORK, id) });
    await run('Elegir carpeta', WORK);
    expect(profile()).toEqual({ ...pointingAt(WORK, id), ...notes });
  });
});

describe('the commit', () => {
  // A synced folder brings up the cloud warning after the choice is made. That is the last dialog
  // before the commit, and the moment in which these tests interfere.
  const CLOUD = `${HOME}/Dropbox`;
  const empty = { [CLOUD]: 'dir' };
  const filled = { [`${CLOUD}/letter`]: 'x' };

  // Swapped folders have the same contents as before, so only their identity can give them away:
  // `id` for a folder that existed, `padre` for the one around a new folder.
  test.each<[string, Disk, { swapped?: true; added: Disk }]>([
    ['an empty folder gains an entry', empty, { added: filled }],
    ['an empty folder is swapped', empty, { swapped: true, added: empty }],
    ['the new name is taken', filled, { added: { [`${CLOUD}/Telvano`]: 'dir' } }],
    ['the folder around the new one is swapped', filled, { swapped: true, added: filled }],
    ['a root is swapped', rootAt(CLOUD), { swapped: true, added: rootAt(CLOUD) }],
    ['a root is damaged', rootAt(CLOUD), { added: { [`${CLOUD}/.zuv/skills`]: 'a file' } }],
  ])('changes nothing when, during the last dialog, %s', async (_name, disk, { swapped, added }) => {
    const { at, add, run, said, everything } = setUp(disk);
    let before: unknown;
    function interfere(): void {
      // The rename has to come first: the folder keeps its inode under the new name, and `add`
      // then makes another one at the old path.
      if (swapped) fs.renameSync(at(CLOUD), at(WORK));
      add(added);
      // Taken after the interference, so that any later difference is the commit's own doing.
      before = everything();
    }
    await run(CLOUD, interfere, 'Usar igualmente', 'Salir');
    expect([said[1], everything()]).toEqual([`No se pudo preparar esa carpeta. | ${CHANGED}`, before]);
  });

  // The trial with `mkdtemp` passes when the folder is picked and fails in the commit, because
  // `confirma` checks the folder again.
  test('takes no root that became read-only during the last dialog', async () => {
    let readOnly = false;
    const { run, said, profile } = setUp(rootAt(CLOUD), ({ name }) => {
      if (readOnly && name === 'mkdtemp') throw systemError('EROFS');
    });
    await run(CLOUD, () => (readOnly = true), 'Usar igualmente', 'Salir');
    expect([said[1], profile()]).toEqual([expect.stringContaining('escribir en esa carpeta (EROFS)'), {}]);
  });

  // `WORK` is an existing empty folder that must get its permissions back; for `HOME`, a new
  // folder inside was made and must be gone.
  test.each([WORK, HOME])('undoes what it made in %s when the marker finds no room', async (picked) => {
    const { run, said, everything, modeOf } = setUp({ [WORK]: 'dir' }, ({ name }) => {
      if (name === 'writeFile') throw systemError('ENOSPC');
    });
    const before = [everything(), modeOf(WORK)];
    await run(picked, 'Salir');
    expect([said, everything(), modeOf(WORK)]).toEqual([[expect.stringContaining('ENOSPC')], ...before]);
  });

  // Each case blocks the write of one file. `assignZuvRoot` does not report that, so the expected
  // sentence comes from `requireAdopted`, and the profile must be put back: an earlier move note
  // stays, and notes made for this move disappear.
  test.each<[string, Disk, string, string]>([
    ['a first root', { [WORK]: 'dir' }, '/zuv-root-id', 'no se pudo guardar la marca de la carpeta elegida'],
    ['another root', { ...recorded('/gone'), [WORK]: 'dir' }, '/root-id', 'no se pudo guardar la carpeta elegida'],
    [
      'another root, with an earlier move still to be followed,',
      { ...recorded('/gone'), [`${PROFILE}/zuv-root-moved`]: '/earlier', ...rootAt(WORK, 'zuv-2') },
      '/zuv-root',
      'no se pudo guardar la carpeta elegida',
    ],
    ['the moved root', { ...recorded('/gone'), ...rootAt(WORK) }, '/zuv-root', 'no se pudo guardar la carpeta elegida'],
  ])(
    'of %s that cannot be recorded leaves the profile as it was, and works at the next try',
    async (_name, disk, file, text) => {
      let full = true;
      const { run, said, profile, modeOf } = setUp(disk, ({ name, to }) => {
        // Files are put in place by a rename, so failing it leaves the target as it was. The slash
        // in `file` matters: `/root-id` matches the id inside the root but not `zuv-root-id` in
        // the profile.
        if (full && name === 'rename' && to?.endsWith(file)) throw systemError('ENOSPC');
      });
      const state = () => [profile(), modeOf(WORK)];
      const before = state();
      let afterFailure: unknown;
      // Runs while the failure box is open, which is after the rollback and before the second try.
      function makeRoom(): void {
        afterFailure = state();
        full = false;
      }
      // With a recorded root the announcement comes before the picker and needs a button; a first
      // start opens with the picker.
      const opening = 'zuv-root' in profile() ? ['Elegir carpeta'] : [];
      expect(await run(...opening, WORK, makeRoom, 'Elegir otra carpeta', WORK)).toBe(WORK);
      expect([said.at(-1), afterFailure]).toEqual([`No se pudo preparar esa carpeta. | ${text}`, before]);
    },
  );

  test('says which file it could not put back', async () => {
    let writes = 0;
    const { run, said } = setUp({ ...recorded('/gone'), ...rootAt(WORK, 'zuv-2') }, ({ name, to }) => {
      // Lets the first write to the profile's root files through and fails the later ones. The
      // pointer has then changed and cannot be written back. The others did not change, so
      // `restore` has nothing to write for them and only `zuv-root` is named.
      if (name === 'rename' && to?.includes('/zuv-root') && ++writes > 1) throw systemError('EIO');
    });
    await run('Elegir carpeta', WORK, 'Salir');
    expect(said[1]).toMatch(/la marca de la carpeta elegida \(y no se pudo restaurar: zuv-root \(EIO\)\)$/);
  });
});
