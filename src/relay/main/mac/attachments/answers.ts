import type { Answer } from '../../../../base/answer.ts';
import { FILES_ERR } from '../../files/explorer/failures.ts';

/** `ya`: the file was there before. `caido`: nothing was delivered, so the rest of the paste would fail, too. */
export type AttachmentAnswer = Answer<{ path: string; bytes?: number; ya?: true }, { caido?: boolean }>;

export type AttachmentRefusal = Extract<AttachmentAnswer, { ok: false }>;

export const refused = (error: string): AttachmentRefusal => ({ ok: false, error });

/** A refusal that says what could not be done, and why, if the user can mend it. */
export function failed(what: string, code = ''): AttachmentRefusal {
  const cause = FILES_ERR.get(code);
  return refused(cause ? `${what}: ${cause}` : what);
}

export const BAD_PATH = refused('ruta de adjunto no válida');
export const TOO_MANY = refused('hay demasiadas copias del Mac pendientes: vuelve a pegar en un momento');
export const AWAY = refused('la carpeta de datos no está disponible');
export const NOT_COPIED = 'no se pudo copiar el adjunto del Mac';
export const NOT_CREATED = 'no se pudo crear el adjunto';
export const MAC_TARDE: AttachmentRefusal = { ...refused('el Mac tardó demasiado en entregarlo'), caido: true };
