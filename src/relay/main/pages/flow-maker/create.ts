// Lets a request for a flow in, at most once each and one at a time, and answers it.
import type { RunResult } from '../../../../agents/records.ts';
import { messageOf, type Refusal } from '../../../../base/answer.ts';
import { recordOf, textOf } from '../../../../base/json.ts';
import type { FlowAnswer } from '../../../channels.ts';
import { type Admissions, isRequestId } from './admissions.ts';
import { extrae, MAX_TITULO, normaliza, pide } from './design.ts';

/**
 * Lengths here count UTF-16 units of the trimmed text. The refusal in `refusedWish` spells this
 * number out, so the two change together.
 */
const MAX_DESC = 4000;
const MAX_RESPUESTA = 200_000;
const CAUSE_MAX = 300;
const ANSWERS_KEPT = 20;

/**
 * The anchors and the fixed prefix keep anything that looks like an option, such as `--model`,
 * from being passed on as the model.
 */
const CLAUDE_MODEL = /^claude-[a-z0-9.-]{1,60}$/;

export interface CreationPorts {
  admissions: Admissions;
  /** The Claude model that the page chose last. */
  reserva(): string | null;
  /** Makes the one call of the model. */
  corre(prompt: string, model: string, reqId: string): Promise<RunResult>;
}

const refusal = (error: string): Refusal => ({ ok: false, error });

const failed = (cause: unknown) => refusal(`No se pudo crear el flujo: ${messageOf(cause).slice(0, CAUSE_MAX)}`);

/**
 * Gives an empty string instead of failing, so that `crea` can chain its candidates with `||` and
 * fall through to the next one.
 */
const elige = (id: unknown) => (CLAUDE_MODEL.test(textOf(id)) ? textOf(id) : '');

/**
 * An id moves through two maps: `enMarcha` while its call runs, `resultados` once it has an
 * answer. Both live in memory; what outlasts them is the record behind `admissions`.
 */
export function createCreations({ admissions, reserva, corre }: CreationPorts) {
  const enMarcha = new Map<string, Promise<FlowAnswer>>();
  const resultados = new Map<string, FlowAnswer>();

  // Turns each failure into an answer, so its promise does not reject. `crea` relies on that: its
  // `then` has no branch for a rejection, and an id left in `enMarcha` would block all later
  // requests.
  async function design(titulo: string, descripcion: string, modelo: string, reqId: string): Promise<FlowAnswer> {
    try {
      const { aborted, error, text } = await corre(pide(titulo, descripcion), modelo, reqId);
      if (aborted) return { ok: false, cancelado: true };
      if (error) return failed(error);
      if (typeof text !== 'string' || text.length > MAX_RESPUESTA) {
        return refusal('La respuesta del modelo no es válida (vacía o demasiado larga). No se ha guardado nada.');
      }
      const found = extrae(text);
      if (!found) return refusal('El modelo no devolvió un JSON válido. No se ha guardado nada.');
      const answer = normaliza(found, titulo);
      return answer.ok ? { ...answer, modelo } : answer;
    } catch (failure) {
      return failed(failure);
    }
  }

  // Frees the place for the next flow and remembers the answer. A Map lists its keys in the order
  // of insertion, so the first key is the oldest: the 21st answer pushes out the first.
  function keep(reqId: string, answer: FlowAnswer): void {
    enMarcha.delete(reqId);
    resultados.set(reqId, answer);
    for (const oldest of resultados.keys()) {
      if (resultados.size <= ANSWERS_KEPT) break;
      resultados.delete(oldest);
    }
  }

  /** Why a request with this id is not let in; empty when it is. */
  function refusedId(reqId: string): string {
    try {
      // Asked after both maps came up empty, so this catches ids whose answer was dropped or that
      // date from before a restart.
      if (admissions.has(reqId)) return 'Esa petición ya se atendió: pulsa otra vez «Crear con IA» si quieres otra.';
    } catch {
      // An unreadable record counts as a refusal, since the id might already have been paid for.
      return 'No se pudo leer el registro de peticiones: no se crea nada (para no pagar dos veces).';
    }
    return admissions.isRecent(reqId) ? '' : 'Esa petición es antigua: pulsa otra vez «Crear con IA».';
  }

  // Says what is wrong with the wish, or nothing when it may begin. An empty title is fine,
  // because the model then picks one. A refusal here comes before `apunta`, so the same click can
  // be sent again once the wish is mended.
  function refusedWish(titulo: string, descripcion: string, modelo: string): string {
    if (!descripcion) return 'Describe el flujo que quieres.';
    if (descripcion.length > MAX_DESC) return 'La descripción es demasiado larga (máximo 4000 caracteres).';
    if (titulo.length > MAX_TITULO) return 'El título es demasiado largo.';
    if (!modelo) return 'Elige un modelo de Claude para crear flujos con IA.';
    return enMarcha.size > 0 ? 'Ya se está creando un flujo: espera a que termine.' : '';
  }

  /** Creates a flow. Nothing waits before that has begun, so two requests never both begin one. */
  return function crea(request: unknown): FlowAnswer | Promise<FlowAnswer> {
    const fields = recordOf(request);
    const reqId = textOf(fields.reqId);
    if (!isRequestId(reqId)) return refusal('Petición no válida.');
    // A repeated click gets the very promise or answer of the first. This stands before the check
    // of age, so a slow answer can still be fetched when its click has grown old.
    const known = enMarcha.get(reqId) ?? resultados.get(reqId);
    if (known) return known;

    const [titulo, descripcion] = [textOf(fields.titulo).trim(), textOf(fields.descripcion).trim()];
    // The model of the request goes first, then the page's Claude choice, then the last one
    // chosen. Each is tested on its own, so an unusable first value does not hide a good second
    // one.
    const modelo = elige(fields.modelo) || elige(fields.modeloClaude) || elige(reserva());
    const refused = refusedId(reqId) || refusedWish(titulo, descripcion, modelo);
    if (refused) return refusal(refused);
    try {
      // Recorded before the call begins: a crash in between loses a click but cannot lead to a
      // second payment.
      admissions.apunta(reqId);
    } catch {
      return refusal('No se pudo apuntar la petición: no se crea nada (para no pagar dos veces).');
    }

    const creation = design(titulo, descripcion, modelo, reqId).then((answer) => {
      keep(reqId, answer);
      return answer;
    });
    // The `then` above runs in a later microtask at the earliest, so this entry is in place before
    // `keep` deletes it. An `await` anywhere above would let a second request slip past the check
    // of `enMarcha`.
    enMarcha.set(reqId, creation);
    return creation;
  };
}
