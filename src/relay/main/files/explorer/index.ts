// The web server's way into the data root: list, read, write, make, rename, delete. Nothing is overwritten or deleted for
// good, and nothing hidden is reached.
import { type Fields, recordOf } from '../../../../base/json.ts';
import { bytes, escribeAnon, verificaNombre } from './content.ts';
import { refuse } from './failures.ts';
import { list, read } from './looking.ts';
import { trozos } from './names.ts';
import { isSame, type Outside, type Place, withPlace } from './place.ts';
import { saveOver } from './saving.ts';
import { ayudante, moveToTrash, renombra2, unlessDone } from './steps.ts';

interface Entry {
  name: string;
  /** The entry's path below the root. */
  names: string[];
  /** Opens the folder that it lies in. */
  parent(): number;
}

/**
 * An operation runs synchronously inside `withPlace`, which closes the descriptors as soon as it
 * returns. So it must answer plain data and may not keep `place` or a descriptor for later.
 */
type Operation = (place: Place, entry: Entry, request: Fields) => Fields;

/**
 * Spread into an answer. The change is already made by then, so an unconfirmed flush adds a
 * warning instead of failing the operation.
 */
const notice = (isFlushed: boolean, aviso: string) => (isFlushed ? {} : { aviso });

/** Refuses the top level: it holds the workspaces, which have an owner of their own. */
function onlyBelowWorkspaces({ names }: Entry, sentence: string): void {
  // "Web" gives one name and is refused, "Web/nota.txt" gives two and passes.
  if (names.length === 1) refuse(sentence);
}

const NEW_AT_TOP = 'aquí sólo van las carpetas de los espacios de trabajo';

/**
 * The content is written to the file before `name` is linked to it, so the name does not appear
 * with half a text. `inode` then tells this very file from one that somebody else puts under the
 * name.
 */
function create(place: Place, parent: number, name: string, content: Buffer): Fields {
  const { fd, inode } = escribeAnon(place, content, 0o644);
  // The helper may fail after the link was made, on a timeout for example. If the name already
  // leads to our inode, that failure is dropped; if another file holds the name, it is thrown.
  unlessDone(
    () => ayudante(place, [fd, parent], ['l', name]),
    () => isSame(place.mira(parent, name), inode),
  );
  const ver = verificaNombre(place, parent, name, inode, content);
  if (!ver)
    refuse(
      `se creó «${name}», pero cambió justo después (otro lo editó): ábrelo para revisarlo (tu texto sigue en el editor)`,
    );
  const aviso = 'creado, pero el disco no confirmó el cambio: vuelve a abrirlo más tarde';
  return { hecho: true, ver, ...notice(place.vuelca(parent), aviso) };
}

const OPERATIONS = new Map<unknown, Operation>([
  ['read', (place, { name, parent }) => read(place, parent(), name)],
  [
    'write',
    (place, entry, { b64, nuevo, ver }) => {
      onlyBelowWorkspaces(entry, NEW_AT_TOP);
      const { name, names } = entry;
      const parent = entry.parent();
      const content = bytes(b64);
      // Anything but a literal `true` goes to `saveOver`, which refuses a request without a
      // version string.
      if (nuevo === true) return create(place, parent, name, content);
      return saveOver(place, { parent, name, names, ver }, content);
    },
  ],
  [
    'mkdir',
    (place, entry) => {
      onlyBelowWorkspaces(entry, NEW_AT_TOP);
      const parent = entry.parent();
      ayudante(place, [parent], ['m', entry.name]);
      return { hecho: true, ...notice(place.vuelca(parent), 'creada, pero el disco no confirmó el cambio') };
    },
  ],
  [
    'rename',
    (place, entry, { to }) => {
      // "b.txt" gives one name, "x/b.txt" two and "" none; the last two are refused, so a rename
      // cannot move an entry to another folder.
      const [newName, ...more] = trozos(to);
      if (!newName || more.length > 0) return refuse('nombre no válido');
      onlyBelowWorkspaces(entry, 'lo que está en la raíz (los espacios de trabajo) no se renombra desde aquí');
      const parent = entry.parent();
      const status = place.mira(parent, entry.name);
      if (!status) return refuse('no existe');
      // `mira` does not follow links, so a symbolic link is neither file nor folder here and is
      // refused.
      if (!status.isFile() && !status.isDirectory()) refuse('no se puede renombrar eso');
      renombra2(place, parent, entry.name, parent, newName);
      return { hecho: true, ...notice(place.vuelca(parent), 'el disco no confirmó el cambio') };
    },
  ],
  [
    'delete',
    (place, entry) => {
      onlyBelowWorkspaces(entry, 'lo que está en la raíz (los espacios de trabajo) no se borra desde aquí');
      const parent = entry.parent();
      const status = place.mira(parent, entry.name);
      if (!status) return refuse('no existe');
      if (status.isSymbolicLink()) refuse('un enlace simbólico no se borra desde aquí');
      const { folder, path } = moveToTrash(place, parent, entry.name, entry.names, '');
      // The move changes the names in two folders, so both must be flushed.
      const isFlushed = place.vuelca(parent, folder);
      return { hecho: true, papelera: path, ...notice(isFlushed, 'el disco no confirmó el cambio') };
    },
  ],
]);

/** Hears the identity of a root before anything is done in it. */
export type RootSeen = (raiz: string) => void;

export function createExplorer(outside: Outside) {
  const FILES_RAIZ_ID = new Map<unknown, string>();

  /**
   * Carries out an operation and answers its data. Throws its refusals and failures, which `sentenceOf` puts into
   * words.
   */
  return function filesOp(given: unknown, FILES_AVISA: RootSeen): Fields {
    const request = recordOf(given);
    const { root, op, p, _raizId } = request;
    // An identity in the request goes before the remembered one; with neither, the root is taken
    // as found. If "5:2" was expected and the path now leads to "5:9", `withPlace` refuses before
    // this callback runs, so the map keeps the old identity.
    return withPlace(outside, root, _raizId || FILES_RAIZ_ID.get(root), (place) => {
      FILES_RAIZ_ID.set(root, place.raiz);
      FILES_AVISA(place.raiz);
      const names = trozos(p);
      if (op === 'list') return { ...list(place, names) };
      // An empty path has no last name. A listing has been answered by then, since for it the
      // empty path means the root itself.
      const name = names.at(-1) ?? refuse('falta el nombre');
      const operation = OPERATIONS.get(op) ?? refuse('operación desconocida');
      return operation(place, { name, names, parent: () => place.carpeta(names.slice(0, -1)) }, request);
    });
  };
}
