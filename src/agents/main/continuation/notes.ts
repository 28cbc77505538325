// What a model is told when one of its sessions is continued, and how long a chat's session is worth continuing.
import { MINUTE } from '../../../base/durations.ts';

/** Tokens. A session whose context has reached this is not continued. */
export const CRUCE_MAX_CTX = 100_000;

/** A session this old is not continued: the provider's cache of its prompt is about to lapse. */
export const CRUCE_MAX_MS = 55 * MINUTE;

/** Stands between the new messages and the turn's rules. */
export const NOTA_CRUCE =
  '\n\n[The rules and notes below REPLACE every earlier copy of them in this conversation: follow only this latest version.]';

/** The whole prompt after a rotation of the credential. */
export const NOTA_REANUDA =
  '[El turno se cortó porque la credencial de la cuenta se renovó sola (renovación programada), no por nada que hicieras. Sigue EXACTAMENTE donde lo dejaste: no repitas lo que ya hiciste, comprueba sólo lo que estaba a medias y termina la tarea original con su respuesta completa.]';

/** The whole prompt after a restart of the engine. */
export const NOTA_REINICIO =
  '[El motor de agentes se reinició a mitad de este turno (una actualización o un corte del servidor), no por nada que hicieras. Sigue EXACTAMENTE donde lo dejaste: lo que ya hiciste está arriba; comprueba sólo lo que estaba a medias (un comando que corría pudo cortarse) y termina la tarea original con su respuesta completa.]';

/** The web server of engine mode puts this, character for character, into the rules tail of a turn that it repeats. */
export const MARCA_REINICIO = '[AVISO DEL SISTEMA: el motor de agentes se reinició a mitad de este turno.';

export function repeatsCutTurn(ctxTail: string | undefined): boolean {
  return typeof ctxTail === 'string' && ctxTail.includes(MARCA_REINICIO);
}
