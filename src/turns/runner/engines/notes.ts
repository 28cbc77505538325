// How a turn is closed whose model its engine does not run.
import type { Known, Step, Versions } from './decide.ts';

/**
 * The texts that the notes put in front of the user. For a failed update the caller replaces
 * `error` with that of the update.
 */
export interface Names {
  model: string;
  engine: string;
  /** The sentence of the failure. */
  error: string;
}

const RETRY = 'No cambio tu modelo: pulsa ▶ para reintentar.';
const UNKNOWN = 'desconocido';

export const retired = (error: string) => `⚠ ${error} — No cambio tu modelo: elige otro o pulsa ▶ para reintentar.`;

/** The note for an engine that could not be updated. `error` is the update's. */
export function notUpdated(
  { model, engine, error }: Names,
  { needed, ran, installed }: Versions & Pick<Known, 'installed'>,
): string {
  // `installed` is empty when the update told no version; the one the turn ran with is then the
  // nearest known.
  const version = installed || ran || UNKNOWN;
  const lacks = needed ? `. ${model} necesita el ${needed} o más nuevo; el instalado es el ${version}.` : '.';
  return `⚠ No se pudo actualizar el motor de ${engine}: ${error}${lacks} ${RETRY}`;
}

/**
 * The steps that end the turn with a note from `stillFailing`. A step added to `Step` lands here
 * too, and `reasons` does not compile until it has a sentence.
 */
type Lasting = Exclude<Step, 'runAgain' | 'askHouse' | 'tellRetired'>;

export function stillFailing(
  step: Lasting,
  { model, engine, error }: Names,
  { needed, ran, installed }: Versions & Pick<Known, 'installed'>,
): string {
  // Does not fall back on `ran`, because 'tellOtherRan' sets the two against each other.
  const version = installed || UNKNOWN;
  // Reads well only with a known `needed`. 'tellOutdated' and 'tellOtherRan' come from `isLower`,
  // which is false for an empty version, and 'tellReady' checks it.
  const needs = `${model} necesita el motor de ${engine} ${needed} o más nuevo`;
  const reasons: Record<Lasting, string> = {
    tellOutdated: `${needs}; el que se usa es el ${version} y actualizarlo no dio uno más nuevo.`,
    tellOtherRan: `${needs} y el turno corrió con el ${ran}, aunque el instalado es ${version}.`,
    tellReady: needed
      ? `${needs}; ya está el ${version}, pero ahora no lo repito solo con él.`
      : `${model} falló con el motor de ${engine} ${version}: ${error}. Ahora no lo repito solo.`,
    tellFailing: `${model} sigue fallando (motor de ${engine} ${version}${installed && ', que ya llega'}): ${error}`,
  };
  return `⚠ ${reasons[step]} ${RETRY}`;
}
