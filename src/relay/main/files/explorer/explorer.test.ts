/*
 * Runs the explorer on a real folder tree, mostly with the real helper program, and compares its
 * answers with what is then on the disk. Each call of openRoot makes a fresh world and an explorer
 * for it. Tests send operations through ask or save and look at the tree past the explorer, with
 * node:fs. To bring about a failure or a race, they hand openRoot a file system that fails, or a
 * helper that acts before, after or instead of a step.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { systemError, watchedFs } from '../../../../../test/faults.ts';
import { createWorld } from '../../../../../test/world.ts';
import type { Services } from '../../../../base/main/services.ts';
import { sentenceOf } from './failures.ts';
import { createExplorer } from './index.ts';

const encode = (text: string) => Buffer.from(text).toString('base64');

/** Runs the helper program, or does not, or answers as if it had failed. */
type Helper = (run: () => ReturnType<typeof spawnSync>, step: string[]) => ReturnType<typeof spawnSync>;

/**
 * What spawnSync gives for a child that a signal ended: no exit status and no output, so the
 * result alone does not tell whether the step was done.
 */
const KILLED = { status: null, signal: 'SIGKILL', stdout: '' } as never;

/**
 * The note starts with mode 0o640, unlike the 0o644 of a new file, so a test can see whether a
 * save keeps the mode.
 */
function openRoot(outside: { fs?: Services['fs']; helper?: Helper } = {}) {
  const { folder } = createWorld();
  const root = join(folder, 'datos');
  const path = (name: string) => join(root, name);
  fs.mkdirSync(path('.zuv'), { recursive: true });
  fs.mkdirSync(path('Web'));
  fs.writeFileSync(path('Web/nota.txt'), 'antes', { mode: 0o640 });
  const { helper = (run) => run() } = outside;
  // Leaves out the first four arguments, so that a step begins with its operation, such as 'lx'.
  // The real process starts only if the helper calls run.
  const spawn = ((program: string, args: string[], options: object) =>
    helper(() => spawnSync(program, args, options), args.slice(4))) as typeof spawnSync;
  const filesOp = createExplorer({ fs: outside.fs ?? fs, spawnSync: spawn, now: Date.now });
  // Turns a thrown refusal into { error } with its sentence, so that successes and refusals can be
  // compared in the same way.
  function ask(op: string, p?: string, more: object = {}): Record<string, unknown> {
    try {
      return filesOp({ root, op, p, ...more }, () => {});
    } catch (failure) {
      return { error: sentenceOf(failure) };
    }
  }
  return {
    folder,
    root,
    path,
    ask,
    // Reads the file first, because a write over an existing file needs the version that was
    // opened. Whatever changes the file after this read makes that version stale.
    save: (text: string, name = 'Web/nota.txt') =>
      ask('write', name, { b64: encode(text), ver: ask('read', name).ver }),
    textOf: (name: unknown) => fs.readFileSync(path(String(name)), 'utf8'),
    // The trash folder may not exist yet, which counts as empty.
    trash: () => (fs.existsSync(path('.zuv/papelera-web')) ? fs.readdirSync(path('.zuv/papelera-web')) : []),
  };
}

test('a file is made, read, saved, renamed and deleted, and every text that it held is still there', () => {
  const { ask, save, textOf, path, trash } = openRoot();
  expect(ask('mkdir', 'Web/año 🙂')).toEqual({ hecho: true });
  const name = 'Web/año 🙂/canción.txt';
  expect(ask('write', name, { b64: encode('uno'), nuevo: true })).toEqual({ hecho: true, ver: ask('read', name).ver });
  // With nuevo, a name that is taken is refused and never overwritten: the text is still 'uno'
  // when the next save sets it aside.
  expect(ask('write', name, { b64: encode('otro'), nuevo: true })).toEqual({ error: 'ya existe' });
  expect(fs.statSync(path(name)).mode & 0o777).toBe(0o644);

  const saved = save('dos', name);
  expect(saved).toEqual({ hecho: true, ver: ask('read', name).ver, anterior: expect.stringContaining('-anterior-') });
  expect([textOf(name), textOf(saved.anterior)]).toEqual(['dos', 'uno']);
  save('después');
  expect(fs.statSync(path('Web/nota.txt')).mode & 0o777).toBe(0o640);

  expect(ask('rename', name, { to: 'nota.txt' })).toEqual({ hecho: true });
  expect(ask('rename', 'Web/año 🙂', { to: 'nota.txt' })).toEqual({ error: 'ya existe' });
  const { papelera } = ask('delete', 'Web/año 🙂');
  // A folder goes to the trash whole, so its file is found below the new place under the name it
  // had been given.
  expect(textOf(`${papelera}/nota.txt`)).toBe('dos');
  // Three entries: 'uno' and 'antes', set aside by the two saves, and the deleted folder.
  expect(trash()).toHaveLength(3);
  expect(fs.readdirSync(path('.zuv/tmp-web'))).toEqual([]);
});

test('a listing shows folders and files alone, in the order that people expect, and says when it is cut', () => {
  const { ask, path } = openRoot();
  fs.symlinkSync('/etc', path('Web/enlace'));
  execFileSync('mkfifo', [path('Web/tubo')]);
  for (const name of ['nota 10.txt', 'Árbol.txt', 'nota 9.txt', '.env']) fs.writeFileSync(path(`Web/${name}`), '12');
  // A second name outside the listed folder is enough to set enlazado. Such a file is listed,
  // though reading it is refused.
  fs.linkSync(path('Web/nota 9.txt'), path('.zuv/otra'));
  fs.mkdirSync(path('Web/zeta'));
  const { items, cortada } = ask('list', 'Web') as { items: { name: string }[]; cortada: boolean };
  // Folders come first, Á sorts as A, and 9 comes before 10 because digits compare as numbers. The
  // link, the pipe and the hidden file are left out.
  expect(items.map(({ name }) => name)).toEqual(['zeta', 'Árbol.txt', 'nota 9.txt', 'nota 10.txt', 'nota.txt']);
  expect(items[2]).toMatchObject({ dir: false, size: 2, mtime: expect.any(Number), enlazado: true });
  expect(cortada).toBe(false);
  expect(ask('list')).toMatchObject({ items: [{ name: 'Web', dir: true, size: 0, enlazado: false }] });

  // One entry more than the 5000 that a listing holds, so exactly one is dropped and cortada must
  // say so.
  for (let n = 0; n < 5001; n++) fs.writeFileSync(path(`Web/zeta/${n}`), '');
  const long = ask('list', 'Web/zeta') as { items: unknown[]; cortada: boolean };
  expect([long.items.length, long.cortada]).toEqual([5000, true]);
});

test('nothing is read or changed that is hidden, outside, no plain file, or known by another name', () => {
  const { ask, path, folder, root, trash } = openRoot();
  fs.writeFileSync(join(folder, 'secreto'), 'secreto');
  fs.writeFileSync(path('Web/.env'), 'secreto');
  fs.symlinkSync(join(folder, 'secreto'), path('Web/enlace'));
  fs.symlinkSync(folder, path('Web/fuera'));
  fs.linkSync(join(folder, 'secreto'), path('Web/duro'));
  execFileSync('mkfifo', [path('Web/tubo')]);
  // Both sides of the limit for reading: 5,242,880 bytes are still read, while one byte more gives
  // only the size and grande.
  fs.writeFileSync(path('Web/justo'), Buffer.alloc(5 * 2 ** 20));
  fs.writeFileSync(path('Web/grande'), Buffer.alloc(5 * 2 ** 20 + 1));
  const text = { b64: encode('x') };
  // Taken as a version but matching no file here, so these rows get past the check for a missing
  // version and reach the later refusals.
  const old = { ...text, ver: '1:1:1:1' };
  const workspaces = 'aquí sólo van las carpetas de los espacios de trabajo';
  // Some rows sit on an edge. 128 times ñ is only 128 characters but 256 bytes in UTF-8, one more
  // than the 255 that common file systems allow in a name. 'eR==' decodes to the single byte of
  // 'y', which encodes back as 'eQ==', so its spelling is refused although the decoder takes it.
  const table: [answer: string, op: string, p?: unknown, more?: object][] = [
    ['ruta no permitida', 'read', 'Web/../Web/nota.txt'],
    ['ruta no permitida', 'read', 'Web/.env'],
    ['ruta no permitida', 'list', '.zuv'],
    ['ruta no permitida', 'read', `Web/${'ñ'.repeat(128)}`],
    ['ruta no válida', 'read', 'Web\\nota.txt'],
    ['ruta no válida', 'read', 'a/'.repeat(1025)],
    ['un enlace simbólico no se abre desde aquí', 'read', 'Web/enlace'],
    ['no es una carpeta', 'list', 'Web/fuera'],
    ['no es una carpeta', 'write', 'Web/fuera/nuevo', { ...text, nuevo: true }],
    ['no es un archivo', 'read', 'Web/tubo'],
    ['no es un archivo', 'read', 'Web'],
    ['este archivo tiene otros nombres (enlace duro): no se abre desde aquí', 'read', 'Web/duro'],
    ['este archivo tiene otros nombres (enlace duro): no se guarda desde aquí', 'write', 'Web/duro', old],
    ['no existe', 'read', 'Web/nada'],
    ['falta el nombre', 'read', ''],
    ['operación desconocida', 'chmod', 'Web/nota.txt'],
    [workspaces, 'write', 'nuevo', { ...text, nuevo: true }],
    [workspaces, 'mkdir', 'nuevo'],
    ['lo que está en la raíz (los espacios de trabajo) no se renombra desde aquí', 'rename', 'Web', { to: 'W' }],
    ['lo que está en la raíz (los espacios de trabajo) no se borra desde aquí', 'delete', 'Web'],
    ['nombre no válido', 'rename', 'Web/nota.txt', { to: 'a/b' }],
    ['ruta no permitida', 'rename', 'Web/nota.txt', { to: '.oculto' }],
    ['no se puede renombrar eso', 'rename', 'Web/enlace', { to: 'x' }],
    ['un enlace simbólico no se borra desde aquí', 'delete', 'Web/enlace'],
    ['falta la versión que abriste (no se sobrescribe a ciegas)', 'write', 'Web/nota.txt', text],
    [
      'el archivo cambió desde que lo abriste (un agente u otra pestaña): vuelve a abrirlo',
      'write',
      'Web/nota.txt',
      old,
    ],
    ['el archivo ya no existe (lo borraron o lo movieron): vuelve a abrirlo', 'write', 'Web/nada', old],
    ['contenido no válido', 'write', 'Web/nota.txt', { ...old, b64: 'ab=c' }],
    ['contenido no válido', 'write', 'Web/nota.txt', { ...old, b64: 'abc' }],
    ['contenido no válido o demasiado grande (32 MB como mucho)', 'write', 'Web/nota.txt', { ...old, b64: 'eR==' }],
    ['sin carpeta raíz', 'list', '', { root: 'datos' }],
    ['sin carpeta raíz', 'list', '', { root: `${root}/../datos` }],
    ['no es una carpeta', 'list', '', { root: path('Web/fuera/datos') }],
    ['no existe', 'list', '', { root: path('Web') }],
  ];
  // The operation and path are compared along with the answer, so that a failure shows which row
  // it came from.
  for (const [error, op, p, more] of table) {
    expect([op, p, ask(op, p as string, more)]).toEqual([op, p, { error }]);
  }
  expect(ask('read', 'Web/grande')).toEqual({ grande: true, size: 5 * 2 ** 20 + 1 });
  expect(ask('read', 'Web/justo')).toMatchObject({ size: 5 * 2 ** 20 });
  expect(fs.readFileSync(join(folder, 'secreto'), 'utf8')).toBe('secreto');
  expect(trash()).toEqual([]);
});

test('a root that is away is refused until it is back, and so is whatever has taken its place', () => {
  const { ask, root, path } = openRoot();
  const away = `${root} fuera`;
  // The drive is not there when the engine starts: its mount point is no root.
  fs.renameSync(root, away);
  // An empty folder without .zuv, as a bare mount point would be. It must not be taken for the
  // root, or the real one would later look like a stranger.
  fs.mkdirSync(root);
  expect(ask('list')).toEqual({ error: 'no existe' });
  fs.rmdirSync(root);
  fs.renameSync(away, root);
  expect(ask('read', 'Web/nota.txt')).toMatchObject({ size: 5 });

  fs.renameSync(root, away);
  expect(ask('list')).toEqual({ error: 'no existe' });
  // First the bare folder, then the same one with a .zuv inside. Now that the true root has been
  // seen, looking like a root is not enough.
  for (const other of [root, path('.zuv')]) {
    fs.mkdirSync(other);
    expect(ask('list')).toEqual({ error: 'la carpeta raíz cambió desde que arrancó el motor: no se toca nada' });
  }
  fs.rmSync(root, { recursive: true });
  // Even a link that leads to the true root is refused. Once the folder itself is back, the same
  // explorer works again without a restart.
  fs.symlinkSync(away, root);
  expect(ask('list')).toEqual({ error: 'no es una carpeta' });
  fs.rmSync(root);
  fs.renameSync(away, root);
  expect(ask('read', 'Web/nota.txt')).toMatchObject({ size: 5 });
});

// The last column holds the text expected at the place of the conflict. It is empty for the link,
// because reading that would follow it to another file.
test.each<[what: string, act: (file: string) => void, left: string[]]>([
  [
    'replaces the file',
    (file) => {
      // Writing beside the file and renaming gives the name a new inode, while the next case keeps
      // the inode and changes only the content.
      fs.writeFileSync(`${file}~`, 'del agente');
      fs.renameSync(`${file}~`, file);
    },
    ['del agente'],
  ],
  ['writes into the file', (file) => fs.writeFileSync(file, 'del agente'), ['del agente']],
  [
    'puts a link there',
    (file) => {
      fs.rmSync(file);
      fs.symlinkSync('/etc/passwd', file);
    },
    [],
  ],
])('an agent that %s in the last instant of a save loses nothing, and the user is told', (_, act, left) => {
  const { save, path, textOf } = openRoot({
    helper(run, [operation]) {
      // Acts after save has read the version and right before the exchange, so the user's text
      // still takes the name and the agent's is set aside.
      if (operation === 'lx') act(path('Web/nota.txt'));
      return run();
    },
  });
  const saved = save('del usuario');
  expect(saved).toMatchObject({ hecho: true, conflicto: expect.stringContaining('-conflicto-') });
  expect(saved.anterior).toBe(saved.conflicto);
  expect(textOf('Web/nota.txt')).toBe('del usuario');
  expect(left.map(() => textOf(saved.conflicto))).toEqual(left);
});

test('an agent that writes or deletes the file just after or before the exchange is told of, too', () => {
  const late = openRoot({
    helper(run, [operation]) {
      const done = run();
      // Here the exchange is already done, so the agent writes over the user's new text. The
      // answer must be an error that names where 'antes' went.
      if (operation === 'lx') fs.writeFileSync(late.path('Web/nota.txt'), 'del agente');
      return done;
    },
  });
  const { error } = late.save('del usuario');
  const [, place] = /^se guardó, pero el archivo cambió justo después .* está en «(.+)»$/.exec(String(error)) ?? [];
  expect([late.textOf(place), late.textOf('Web/nota.txt')]).toEqual(['antes', 'del agente']);

  const early = openRoot({
    helper(run, [operation]) {
      // With the name gone there is nothing to exchange. The save must fail, and its unfinished
      // file must not stay in tmp-web.
      if (operation === 'lx') fs.rmSync(early.path('Web/nota.txt'));
      return run();
    },
  });
  expect(early.save('x')).toEqual({ error: 'no se guardó: no existe (tu texto sigue en el editor)' });
  expect(fs.readdirSync(early.path('.zuv/tmp-web'))).toEqual([]);
});

test('a helper program that is killed is judged by what it has done', () => {
  let hasRun = true;
  const { ask, save, textOf, trash } = openRoot({
    helper(run) {
      // The step is really done but reported as killed, so the explorer can learn of the success
      // only from the disk.
      if (hasRun) run();
      return KILLED;
    },
  });
  expect(save('dos')).toMatchObject({ hecho: true, anterior: expect.stringContaining('-anterior-') });
  expect(ask('write', 'Web/b', { b64: encode('b'), nuevo: true })).toMatchObject({ hecho: true });
  expect(ask('rename', 'Web/b', { to: 'c' })).toEqual({ hecho: true });
  expect(ask('delete', 'Web/c')).toMatchObject({ hecho: true });
  // The old 'antes' and the deleted Web/c. A new file and a rename put nothing in the trash.
  expect(trash()).toHaveLength(2);

  hasRun = false;
  // The same report, but now nothing was done, so the answer must be a failure and the note must
  // keep 'dos'.
  expect(save('tres')).toEqual({ error: 'no se guardó: EIO (tu texto sigue en el editor)' });
  expect(ask('delete', 'Web/nota.txt')).toEqual({ error: 'no se pudo (EIO)' });
  expect(textOf('Web/nota.txt')).toBe('dos');
});

test('a full disk, an unfit one and a missing python3 leave the old text and are told in plain words', () => {
  const full = openRoot({
    fs: watchedFs(({ name, tear }) => {
      // Lets the other operations through and fails only the writing of content, so the save
      // breaks off before the note is touched.
      if (name !== 'writeFile') return;
      tear?.();
      throw systemError('ENOSPC');
    }),
  });
  expect(full.save('dos')).toEqual({ error: 'el disco está lleno' });

  // The exit status is 0 here: the refusal by the file system stands only in the output.
  const unfit = openRoot({ helper: () => ({ status: 0, stdout: 'X:EINVAL\n' }) as never });
  expect(unfit.save('dos').error).toMatch(/^no se guardó: en este disco no se pueden cambiar archivos desde aquí/);
  expect(unfit.ask('rename', 'Web/nota.txt', { to: 'x' }).error).toMatch(/^en este disco/);

  // spawnSync does not throw when a program cannot be found; it returns the ENOENT in error, with
  // a null status.
  const bare = openRoot({ helper: () => ({ error: systemError('ENOENT'), status: null, stdout: null }) as never });
  expect(bare.ask('mkdir', 'Web/x').error).toMatch(/^falta python3 en el servidor/);
  for (const { textOf } of [full, unfit, bare]) expect(textOf('Web/nota.txt')).toBe('antes');
});

test('an old text that the trash cannot take stays where the user is told', () => {
  const { save, path, textOf } = openRoot();
  // A plain file where the trash folder should be, so nothing can be moved into it.
  fs.writeFileSync(path('.zuv/papelera-web'), '');
  const { anterior, aviso } = save('dos');
  // The save still counts as done. The old text stays in tmp-web, and both anterior and the notice
  // must name that place.
  expect(dirname(String(anterior))).toBe('.zuv/tmp-web');
  expect(aviso).toBe(`La versión anterior no se pudo mover a la papelera: quedó en «${anterior}»`);
  expect([textOf('Web/nota.txt'), textOf(anterior)]).toEqual(['dos', 'antes']);
});
