// The notes that a message cites with [notas: …].
import { type Fields, isRecord } from '../../../base/json.ts';
import type { Pause } from '../../../base/main/pace.ts';
import { APP_NAME } from '../../../base/product.ts';
import { corta } from '../../../base/prose.ts';
import { aTexto, ENTRADA_MAX } from './html-text.ts';
import { firstPoints, js, largest } from './lines.ts';
import { type Known, REFERENCE_MAX, refused } from './references.ts';
import type { CitedPage } from './texts.ts';

/** The longest text of a note, in code points. */
const MAX_NOTA = 12_000;
/**
 * A longer title is cut, and the record then counts as shortened even if its text is whole.
 */
const MAX_TITULO = 200;

interface Note {
  ref: string;
  titulo?: string | null;
  html: string;
}

interface NoteLine {
  ref: string;
  titulo: string;
  texto: string;
  recortada?: true;
}

const isName = (value: unknown): value is string => typeof value === 'string' && value !== '';
const isLeftOut = (value: unknown) => value === undefined || value === null;

/**
 * Leaves `ids` as it is, so the caller has to add the id once the note has passed. A group, where
 * one is given, must be among `groups`.
 */
function isNote(note: unknown, groups: Set<unknown>, ids: Set<unknown>): note is Fields {
  if (!isRecord(note) || !isName(note.id) || ids.has(note.id)) return false;
  const { titulo, html, color, grupo } = note;
  if (typeof html !== 'string' || typeof color !== 'string') return false;
  return (isLeftOut(titulo) || typeof titulo === 'string') && (isLeftOut(grupo) || groups.has(grupo));
}

/**
 * Reads the groups first, for each note is checked against them. After a fault `known` may hold
 * the notes before it, so a caller must drop it then.
 */
async function notasMal({ notas, grupos = [] }: Fields, known: Known, pause: Pause): Promise<string> {
  if (!Array.isArray(notas) || !Array.isArray(grupos)) return 'formato de notas no válido';
  const groups = new Set<unknown>();
  for (const group of grupos) {
    const isGroup = isRecord(group) && isName(group.id) && !groups.has(group.id) && typeof group.nombre === 'string';
    if (!isGroup) return 'grupo con formato no válido';
    groups.add(group.id);
  }
  const ids = new Set<unknown>();
  for (const note of notas) {
    if (!isNote(note, groups, ids)) return 'nota con formato no válido';
    // Also enters the note in `known`, so a second call for the same note would report a repeated
    // reference.
    const fault = refused(note, known);
    if (fault) return fault;
    ids.add(note.id);
    const resting = pause();
    if (resting) await resting;
  }
  return '';
}

/**
 * aTexto reads no more than ENTRADA_MAX units, so a longer note is marked as shortened. If such a
 * note yields no text, it is not called empty, because the unread rest may hold some.
 */
function recordOfNote({ ref, titulo, html }: Note): NoteLine {
  const title = titulo ?? '';
  const isLong = html.length > ENTRADA_MAX;
  return {
    ref,
    titulo: corta(title, MAX_TITULO),
    texto: aTexto(html) || (isLong ? '' : '(nota vacía)'),
    ...((isLong || title.length > MAX_TITULO) && { recortada: true }),
  };
}

/** A note as one line, with as much of the text as fits. Without room for any, it goes without its title. */
function linea(record: NoteLine, room: number): string {
  const texto = firstPoints(record.texto, MAX_NOTA);
  // Stays empty when the text exceeds MAX_NOTA, so that a shortened text cannot go out without its
  // mark.
  const whole = texto === record.texto ? js(record) : '';
  if (whole && whole.length <= room) return whole;

  const cutTo = (length: number) => js({ ...record, texto: firstPoints(texto, length), recortada: true });
  // The search needs lines that grow with the text, which they do. It takes about 14 tries for
  // 12,000 code points. `room` counts units of the finished JSON, escapes included, so the length
  // cannot be worked out from the text alone.
  const cut = cutTo(largest(MAX_NOTA, (length) => cutTo(length).length <= room));
  // largest also gives 0 when not even an empty text fits, so the result is measured once more.
  if (cut.length <= room) return cut;
  // Goes round once at most, as the title is empty the second time.
  if (record.titulo) return linea({ ...record, titulo: '', recortada: true }, room);
  const motivo = 'no cabe en el tope de esta petición: lee el archivo';
  // With a reference of 60 letters this line takes about 150 units, well below LINEA_MIN.
  return js({ ref: corta(record.ref, REFERENCE_MAX), omitida: true, motivo });
}

export const notas: CitedPage = {
  name: 'notas',
  fault: notasMal,
  citation: /\[\s*notas?\s*(:)\s*([^\s[\]][^[\]]*)\]/gi,
  opening:
    `el usuario cita notas de la página «Notas» de ${APP_NAME} con el shortcode [notas: <referencia>]; cada shortcode ` +
    'significa EXACTAMENTE esa nota. Abajo va una COPIA de su contenido',
  change: 'si te piden cambiar una nota, da el texto para que el usuario lo pegue',
  renewal: 'vuelve a resolver el shortcode leyendo primero',
  title: 'NOTAS CITADAS',
  them: 'las',
  first: '8 primeras notas citadas',
  none: 'ninguna nota',
  LINEA_MIN: 400,
  // The cast holds for items from `known`, which notasMal fills only with notes that isNote has
  // accepted.
  lineOf: (note, room) => linea(recordOfNote(note as Note), room),
};
