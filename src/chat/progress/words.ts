/**
 * Holds the words of a turn's status. The word timer raises its index before it reads, so it
 * writes "Procesando" first and "Pensando" only after a full round.
 */
export const STATUS_WORDS = [
  'Pensando',
  'Procesando',
  'Trabajando',
  'Generando',
  'Cocinando',
  'Macerando',
  'Reflexionando',
  'Fermentando',
  'Calculando',
  'Masticando',
  'Razonando',
  'Sintetizando',
  'Rumiando',
  'Filtrando',
  'Ajustando',
  'Batiendo',
  'Cociendo',
  'Conjurando',
] as const;

export const STOPPING = 'Deteniendo';

const ONE_MODEL = 'Modelo implicado';
const SEVERAL_MODELS = 'Redezod implicados';

/**
 * Expects the names joined by a comma and a blank; without that pair the singular is used, also
 * for an empty text.
 */
export const modelsLine = (modelsStr: string) =>
  `${modelsStr.includes(', ') ? SEVERAL_MODELS : ONE_MODEL}: ${modelsStr}`;
