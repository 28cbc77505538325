// What the user reads when an operation was refused or failed.
import { codeOf, messageOf } from '../../../../base/answer.ts';

const UNFIT_DISK = 'en este disco no se pueden cambiar archivos desde aquí: no permite hacerlo sin riesgo de perderlos';

/** The code of a step that could not even be tried. No error of the system has this name. */
export const NO_PYTHON = 'NO_PYTHON';

export const FILES_ERR: ReadonlyMap<string, string> = new Map([
  ['ENOENT', 'no existe'],
  ['EEXIST', 'ya existe'],
  ['ELOOP', 'un enlace simbólico no se abre desde aquí'],
  ['ENOTDIR', 'no es una carpeta'],
  ['EISDIR', 'es una carpeta'],
  ['ENOTEMPTY', 'la carpeta no está vacía'],
  ['EACCES', 'sin permiso'],
  ['EPERM', 'sin permiso'],
  ['ENOSPC', 'el disco está lleno'],
  ['EXDEV', 'no se puede mover entre discos'],
  ['ENXIO', 'no es un archivo normal'],
  ['EAGAIN', 'no es un archivo normal'],
  ['ENOTSUP', UNFIT_DISK],
  ['EOPNOTSUPP', UNFIT_DISK],
  [NO_PYTHON, 'falta python3 en el servidor: sin él no se puede guardar, crear, renombrar ni borrar'],
]);

export function refuse(sentence: string): never {
  throw new Error(sentence);
}

/** A failure as a step of the system reports it. */
export const systemFailure = (message: string, code: string): Error => Object.assign(new Error(message), { code });

export function sentenceOf(failure: unknown): string {
  const code = codeOf(failure);
  return code ? (FILES_ERR.get(code) ?? `no se pudo (${code})`) : messageOf(failure);
}

/** The reason of a failure, for use within another sentence. */
export function reasonOf(failure: unknown): string {
  const code = codeOf(failure);
  return code ? (FILES_ERR.get(code) ?? code) : 'error';
}
