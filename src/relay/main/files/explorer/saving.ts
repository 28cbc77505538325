// Saving over an opened file. Agents write there, too, so the name is exchanged in one step, and whatever stood there at
// that instant is kept.
import { attempt, codeOf } from '../../../../base/answer.ts';
import { randomHex } from '../../../../base/ids.ts';
import { escribeAnon, type UnnamedFile, verificaNombre } from './content.ts';
import { reasonOf, refuse } from './failures.ts';
import { at, isSame, type Place, version } from './place.ts';
import { ayudante, moveToTrash } from './steps.ts';

const CHANGED = 'el archivo cambió desde que lo abriste (un agente u otra pestaña): vuelve a abrirlo';
const PERMISSIONS = 0o777n;

export interface OpenedFile {
  parent: number;
  name: string;
  /** The file's path below the root. */
  names: string[];
  /** The version that the read has told. */
  ver: unknown;
}

function openCurrent(place: Place, { parent, name, ver }: OpenedFile): UnnamedFile {
  if (typeof ver !== 'string') return refuse('falta la versión que abriste (no se sobrescribe a ciegas)');
  let fd: number;
  try {
    fd = place.abre(parent, name, place.fs.constants.O_RDONLY);
  } catch (failure) {
    if (codeOf(failure) !== 'ENOENT') throw failure;
    return refuse('el archivo ya no existe (lo borraron o lo movieron): vuelve a abrirlo');
  }
  const inode = place.estado(fd);
  if (!inode.isFile()) refuse('no es un archivo');
  if (inode.nlink > 1n) refuse('este archivo tiene otros nombres (enlace duro): no se guarda desde aquí');
  if (version(inode) !== ver) refuse(CHANGED);
  return { fd, inode };
}

/** Puts the new file in the place of the old one, which gets the private name. False when the outcome is uncertain. */
function exchange(place: Place, { parent, name }: OpenedFile, draft: UnnamedFile, waiting: number, parked: string) {
  try {
    ayudante(place, [draft.fd, waiting, parent], ['lx', parked, name]);
  } catch (failure) {
    if (isSame(place.mira(parent, name), draft.inode)) return true;
    const left = place.mira(waiting, parked);
    if (left && !isSame(left, draft.inode)) return false;
    // Otherwise each try would leave a copy of the new text.
    attempt(() => place.fs.unlinkSync(at(waiting, parked)));
    refuse(`no se guardó: ${reasonOf(failure)} (tu texto sigue en el editor)`);
  }
  return true;
}

export function saveOver(place: Place, file: OpenedFile, content: Buffer) {
  const { parent, name, names } = file;
  const current = openCurrent(place, file);
  // Writing takes long, so the last look comes after it.
  const draft = escribeAnon(place, content, Number(current.inode.mode & PERMISSIONS));
  if (!isSame(place.mira(parent, name), current.inode) || version(place.estado(current.fd)) !== file.ver)
    refuse(CHANGED);

  const waiting = place.propia('tmp-web');
  const parked = `w-${randomHex(12)}`;
  const isCertain = exchange(place, file, draft, waiting, parked);
  // From here on nothing may fail without telling where the old text is.
  const isOwn = attempt(() => {
    const { mtimeNs, size } = place.estado(current.fd);
    const { inode } = current;
    return isSame(place.mira(waiting, parked), inode) && mtimeNs === inode.mtimeNs && size === inode.size;
  });
  const trash = attempt(() => moveToTrash(place, waiting, parked, names, isOwn ? '-anterior' : '-conflicto'));
  const anterior = trash?.path ?? `.zuv/tmp-web/${parked}`;
  const isFlushed = place.vuelca(parent, waiting, ...(trash ? [trash.folder] : []));

  const ver = verificaNombre(place, parent, name, draft.inode, content);
  if (!ver) {
    const what = isCertain
      ? 'se guardó, pero el archivo cambió justo después (otro lo editó)'
      : 'no se pudo confirmar el guardado: en el archivo hay otro contenido';
    refuse(`${what}: vuelve a abrirlo; tu texto sigue en el editor; la versión anterior está en «${anterior}»`);
  }
  const notices = [
    ...(trash ? [] : [`La versión anterior no se pudo mover a la papelera: quedó en «${anterior}»`]),
    ...(isFlushed ? [] : ['el disco no confirmó el cambio: vuelve a abrirlo más tarde']),
  ];
  return {
    hecho: true,
    ver,
    anterior,
    ...(!isOwn && { conflicto: anterior }),
    ...(notices.length > 0 && { aviso: notices.join('; ') }),
  };
}
