/*
 * Drives the desk as a browser would, on real folders: questions for a folder, offers to open or
 * copy something, the application menu and sign-in codes. `setUp` builds a data root with private
 * folders and a link that leads out, and `act` validates each action before performing it. What
 * the desk wants from the user is read from its state, and the ids found there go into the next
 * action. Refusals are compared by their message, so a test also shows which check stopped the
 * action.
 */
import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { held } from '../../../../test/held.ts';
import { openDesk } from '../../../../test/web-desk.ts';
import { HOUR } from '../../../base/durations.ts';
import { recordOf } from '../../../base/json.ts';
import type { FolderListing, WebCommand } from '../../records.ts';
import { CalledOff } from '../gateway/failure.ts';

const HERE = 'here';
const commandAt = (context: string) => ({ context }) as WebCommand;

function setUp() {
  const context = testContext();
  const { root } = context.world;
  const parts = openDesk(context);
  const { desk } = parts;
  // The two numbered names show the sorting, and the last two paths contain names that count as
  // private.
  const folders = ['uno', 'dos 10', 'dos 9', '.zuv/attachments', 'uno/.git'];
  for (const folder of folders) mkdirSync(join(root, folder), { recursive: true });
  writeFileSync(join(root, 'año.txt'), '');
  // This link lies in the data root but its real path does not, which is what the desk has to go
  // by.
  symlinkSync(context.world.home, join(root, 'outside'));

  /** Does an action as the gateway does. */
  async function act(action: string, fields: object = {}) {
    await desk.validate({ action, ...fields }, commandAt(HERE), HERE);
    return desk.perform({ action, ...fields });
  }
  const list = async (folder?: string) => (await desk.perform({ action: 'list', folder })) as unknown as FolderListing;
  // An unknown name gives '', which is no handle, so a wrong name shows as a refusal in the test
  // that uses it.
  const handleOf = async (name: string) => (await list()).children.find((child) => child.name === name)?.id ?? '';
  const native = () => desk.state().native;
  return { ...context, ...parts, root, act, list, handleOf, native };
}

/**
 * Success becomes the text 'done', so an action that should have been refused fails the comparison
 * and does not pass unseen.
 */
const refusal = (work: Promise<unknown>) =>
  work.then(
    () => 'done',
    ({ message }) => message,
  );

describe('a question for a folder', () => {
  const question = { title: 'Dónde', buttonLabel: '' };

  test('leads through the data root to a new folder, and the next one waits for its answer', async () => {
    const { desk, root, act, list, handleOf, native } = setUp();
    const first = desk.pickFolder({ ...question, defaultPath: root, newFolder: 'uno' });
    // Neither 'gone' nor 'away' exists. The search for a start climbs from uno/gone/away over
    // uno/gone to uno, the first folder that is there.
    const second = desk.pickFolder({ title: '', buttonLabel: '', defaultPath: join(root, 'uno/gone/away') });
    await vi.waitFor(() => expect(native()).toMatchObject({ kind: 'folder', title: 'Dónde', newFolder: 'uno 2' }));
    const { current, parent, children, files } = await list(native()?.defaultFolder);
    // Numbers are compared as numbers, so 9 comes before 10. `.zuv` is dropped for its dot, and
    // `outside` because a link counts as neither folder nor file in the listing. The root has no
    // parent to go up to.
    expect([current.path, parent, children.map(({ name }) => name), files]).toEqual([
      root,
      null,
      ['dos 9', 'dos 10', 'uno'],
      [{ name: 'año.txt', url: `/resource/of ${join(root, 'año.txt')}` }],
    ]);
    // The spaces around the name are trimmed before the folder is made, and the answer is a
    // listing in which the new folder already has its handle.
    const made = recordOf(await act('mkdir', { folder: current.id, name: ' ñandú ' })) as unknown as FolderListing;
    const folder = made.children.find(({ name }) => name === 'ñandú')?.id;
    await act('choose', { id: native()?.id, folder });
    expect(await first).toBe(join(root, 'ñandú'));

    // The second question is shown only now that the first has its answer. Its empty title was
    // replaced by a general one.
    expect(native()).toMatchObject({ title: 'Seleccionar carpeta del servidor', defaultFolder: await handleOf('uno') });
    await act('cancel', { id: native()?.id });
    expect([await second, native()]).toEqual([null, null]);
  });

  test('ends with "Detener todo", and a late answer to it does nothing', async () => {
    const { desk, act, native } = setUp();
    const picks = [desk.pickFolder(question), desk.pickFolder(question)];
    await vi.waitFor(() => expect(native()).not.toBeNull());
    // Kept from before the dismissal, since the state no longer holds a question afterwards.
    const { id } = native() ?? {};
    desk.dismiss();
    // The question that was still waiting ends as well, without ever having been shown.
    expect(await Promise.all(picks)).toEqual([null, null]);
    expect(await refusal(act('cancel', { id }))).toBe('Selección obsoleta');
    // Performing without validating stands for a question that ends between the two steps; the
    // desk must notice that by itself.
    await expect(desk.perform({ action: 'cancel', id })).rejects.toBeInstanceOf(CalledOff);
  });

  test('takes the place of a look through the files, which waits for it', async () => {
    const { desk, act, handleOf, native } = setUp();
    const folder = await handleOf('uno');
    await act('browse', { folder });
    const { id } = native() ?? {};
    // Looking through files has an id too, but there is no question behind it that `choose` could
    // answer.
    expect([native()?.kind, await refusal(act('choose', { id, folder }))]).toEqual(['browse', 'Selección obsoleta']);
    // Nobody answers this question, so it stays open, and the next attempt to browse meets it.
    void desk.pickFolder(question);
    await vi.waitFor(() => expect(native()?.kind).toBe('folder'));
    expect(await refusal(act('browse', { folder }))).toBe('Termina la selección de carpeta pendiente');
  });

  test('never leads out of the data root, whatever is put in a folder’s place', async () => {
    const { act, root, world, handleOf, list } = setUp();
    // The handle stays the same in all that follows; only what lies at its path changes, so each
    // refusal comes from looking at the disk again.
    const folder = await handleOf('uno');
    renameSync(join(root, 'uno'), join(root, 'moved'));
    expect(await refusal(list(folder))).toBe('Esa carpeta ya no existe');
    // The path is the old one, but its real path is now the home folder, outside the data root.
    symlinkSync(world.home, join(root, 'uno'));
    expect(await refusal(list(folder))).toBe('Carpeta fuera de la instalación');
    rmSync(join(root, 'uno'));
    // This link stays inside the data root, so the check for the root lets it pass. Its real path
    // goes through `.zuv`, and that makes it private.
    symlinkSync(join(root, '.zuv'), join(root, 'uno'));
    expect(await refusal(act('mkdir', { folder, name: 'x' }))).toBe('Carpeta privada');
  });

  // With the x this is 151 letters, one over the limit. The 75 emoji count as 150 in a JavaScript
  // string, which the limit on letters allows, but take 300 bytes, which is over 255.
  const LONG = 'ñ'.repeat(150);
  test.each([
    ['', 'Nombre inválido'],
    [' ', 'Nombre inválido'],
    ['.oculta', 'Nombre inválido'],
    ['../fuera', 'Nombre inválido'],
    ['a\\b', 'Nombre inválido'],
    [`${LONG}x`, 'Nombre inválido'],
    // More bytes than any disk takes.
    ['😀'.repeat(75), 'Nombre inválido'],
    ['uno', 'La carpeta ya existe'],
    ['año.txt', 'La carpeta ya existe'],
    ['outside', 'La carpeta ya existe'],
    ['con espacio', 'done'],
  ])('a new folder named %j: %s', async (name, answer) => {
    const { act, list } = setUp();
    const { current } = await list();
    // The name is looked up without following links, so a file or a link takes a name just as a
    // folder does.
    expect(await refusal(act('mkdir', { folder: current.id, name }))).toBe(answer);
  });
});

describe('what the application opens or copies', () => {
  test('is offered until a browser has done it, or for an hour', async () => {
    const { desk, act, root, clock, handleOf } = setUp();
    const { offer, offerPath } = desk;
    const links = () => desk.state().links;
    offerPath(join(root, 'uno'));
    offerPath(join(root, 'año.txt'));
    for (const text of ['first', 'second']) offer({ kind: 'clipboard', text });
    expect(links()).toMatchObject([
      { kind: 'folder', folder: await handleOf('uno') },
      { kind: 'download', url: `/resource/of ${join(root, 'año.txt')}` },
      // A clipboard holds one text.
      { kind: 'clipboard', text: 'second' },
    ]);
    // One is private, one leads out of the data root and one does not exist, and none of them may
    // be offered.
    for (const hidden of ['uno/.git', 'outside', 'gone']) expect(() => offerPath(join(root, hidden))).toThrow();
    // Being refused is not the same as being outside: only the link leads out, while the private
    // and the missing path count as inside.
    expect(['uno/.git', 'outside', 'gone'].map((name) => desk.isOutside(join(root, name)))).toEqual([
      false,
      true,
      false,
    ]);
    await act('ack', { id: links()[0]?.id });
    expect(links()).toHaveLength(2);
    // Two offers are left, so these make 102. The list keeps 100 and drops the oldest, which
    // leaves the first of the new links in front.
    for (let count = 0; count < 100; count++) offer({ kind: 'link', url: `https://a.example/${count}` });
    expect([links().length, links()[0]]).toMatchObject([100, { url: 'https://a.example/0' }]);
    // The clock is moved by hand and stood still during the offers, so all of them reach their
    // hour together.
    await clock.advance(HOUR);
    expect(links()).toEqual([]);
  });
});

describe('the menu', () => {
  // All items share this mock, so it tells that an item was clicked but not which one.
  const click = vi.fn();
  const MENU = [
    {
      label: 'Telvano',
      submenu: [
        { label: 'Cambiar carpeta de Telvano…', click },
        { label: 'Salir de Telvano', click },
      ],
    },
    { label: 'Edición', submenu: [{ label: 'Copiar', role: 'copy' as const }] },
    {
      label: 'Ajustes',
      submenu: [
        { label: 'Importar', submenu: [{ label: 'Cursor', click }] },
        { label: 'Exportar…', click },
        { label: 'Apagado', enabled: false, click },
      ],
    },
    {
      label: 'Cuentas',
      submenu: [
        { label: 'Cerrar sesión de Claude', click },
        { label: 'Actualizar Grok', click },
      ],
    },
  ];

  // The menu is read once, so `choose` keeps sending the ids that were on the screen then, even
  // after the menu has been replaced.
  function withMenu() {
    const parts = setUp();
    parts.shell.menus.setApplicationMenu(MENU);
    const { menu } = parts.desk.state();
    return { ...parts, menu, choose: (at: number) => parts.act('menu', { id: menu[at]?.id }) };
  }

  test('offers what can be done from afar, as long as its user sees what is there', async () => {
    const { desk, menu, choose, shell } = withMenu();
    // Three of eight items are offered, each named by its whole path. Changing the data folder,
    // quitting, the item with a role, the disabled one and the update are left out.
    expect(menu.map(({ label }) => label)).toEqual([
      'Ajustes › Importar › Cursor',
      'Ajustes › Exportar…',
      'Cuentas › Cerrar sesión de Claude',
    ]);
    await choose(0);
    expect(click).toHaveBeenCalledOnce();
    // The id is still good, but the command was made in another context than the present one, and
    // that alone makes it obsolete.
    const late = desk.validate({ action: 'menu', id: menu[0]?.id }, commandAt('before'), HERE);
    expect(await refusal(late)).toBe('Menú obsoleto');
    shell.menus.setApplicationMenu([]);
    expect(await refusal(choose(0))).toBe('Menú obsoleto');
  });

  test('exports by a download, which no input waits for, and says why there is none', async () => {
    const { desk, choose, backups, said } = withMenu();
    const archive = held<string>();
    backups.prepare.mockReturnValueOnce(archive.promise);
    // The archive is still held back here, so this line would never end if choosing waited for it.
    await choose(1);
    // One message so far and no link, since there is nothing to download yet.
    expect([said, desk.state().links]).toEqual([[expect.stringContaining('Preparando')], []]);
    archive.end('id');
    await vi.waitFor(() => expect(desk.state().links).toMatchObject([{ kind: 'download', url: '/backup/id' }]));
    expect(said.at(-1)).toContain('está lista');
    // The user is told the reason of a failure in its own words.
    backups.prepare.mockRejectedValueOnce(new Error('Hay agentes trabajando'));
    await choose(1);
    await vi.waitFor(() => expect(said.at(-1)).toBe('Hay agentes trabajando'));
    backups.prepare.mockResolvedValueOnce('next');
    await choose(1);
    // The first one is no longer there.
    await vi.waitFor(() =>
      expect(desk.state().links.map((link) => 'url' in link && link.url)).toEqual(['/backup/next']),
    );
    // The link goes without an `ack` once its backup no longer exists, so nobody is offered a
    // download that leads nowhere.
    backups.has.mockImplementation((id) => id !== 'next');
    expect(desk.state().links).toEqual([]);
  });
});

test('a code reaches the sign-in that it is for, and an unknown action nobody', async () => {
  const { act, auth } = setUp();
  await act('auth-code', { id: 'one', code: ' a#b ' });
  // The code arrives with its spaces, since the desk passes it on untouched.
  expect(auth.input).toHaveBeenCalledWith('one', ' a#b ');
  auth.validate.mockImplementation(() => {
    throw new Error('Conexión obsoleta');
  });
  expect(await refusal(act('auth-code', { id: 'one' }))).toBe('Conexión obsoleta');
  // A missing code is handed on as an empty text, not as undefined.
  expect(auth.validate).toHaveBeenLastCalledWith('one', '');
  expect(await refusal(act('auth-cancel', { id: 'one' }))).toBe('Conexión obsoleta');
  // Every plain object inherits `constructor`, so looking up an action by name without care would
  // find something there.
  for (const action of ['', 'constructor']) expect(await refusal(act(action))).toBe('Acción inválida');
});
