// The flows that a message cites with [flujo …]: graphs of steps.
import { type Fields, isRecord } from '../../../base/json.ts';
import type { Pause } from '../../../base/main/pace.ts';
import { APP_NAME } from '../../../base/product.ts';
import { corta } from '../../../base/prose.ts';
import type { FlowNode } from '../../channels.ts';
import { isNodeType } from './flow-maker/design.ts';
import { aTexto } from './html-text.ts';
import { firstPoints, js, largest } from './lines.ts';
import { type Known, REFERENCE_MAX, refused } from './references.ts';
import type { CitedPage } from './texts.ts';

/** The longest line of a flow, in units. */
const MAX_FLUJO = 12_000;
/** The longest text of a node, in code points. */
const MAX_TEXTO = 2000;
const MAX_TITULO = 200;

/**
 * Going over one of these limits is a fault of the whole list: `flujosMal` trims nothing and
 * answers with the reason.
 */
const FLOWS_MAX = 500;
const NODES_MAX = 300;
const LINKS_MAX = 1000;
const ID_MAX = 64;
const HTML_MAX = 100_000;
const FARTHEST = 1_000_000;

interface StoredNode extends Pick<FlowNode, 'id' | 'tipo' | 'titulo'> {
  html: string;
}

/**
 * The part of a stored flow that its line needs. The file's values are cast to this in
 * `flujos.lineOf`, so the shape has to agree with what `flujosMal` checks.
 */
interface StoredFlow {
  ref: string;
  titulo: string;
  nodos: StoredNode[];
  enlaces: { de: string; a: string }[];
}

const isText = (value: unknown, most: number): value is string => typeof value === 'string' && value.length <= most;
const isTime = (value: unknown) => value === undefined || Number.isFinite(value);
/**
 * `Number.isFinite` converts nothing, so a number written as text is refused.
 */
const isPlace = (value: unknown) => Number.isFinite(value) && Math.abs(Number(value)) <= FARTHEST;
const isList = (value: unknown, most: number): value is unknown[] => Array.isArray(value) && value.length <= most;

/** Whether it is an id that none before it has. */
function isNewId(id: unknown, known: Set<unknown>): boolean {
  // Testing also records: an id that passes is in `known` afterwards, so asking twice about the
  // same one gives false the second time.
  if (!isText(id, ID_MAX) || !id || known.has(id)) return false;
  known.add(id);
  return true;
}

/**
 * Fills `ids` along the way, which `linksFault` needs next. `every` stops at the first unsound
 * node and leaves the set incomplete, but then the fault returned keeps the links from being
 * checked.
 */
function nodesFault(nodes: unknown[], ids: Set<unknown>): string {
  const isSound = (node: unknown) =>
    isRecord(node) &&
    isNewId(node.id, ids) &&
    isNodeType(node.tipo) &&
    isText(node.titulo, MAX_TITULO) &&
    isText(node.html, HTML_MAX) &&
    isPlace(node.x) &&
    isPlace(node.y);
  return nodes.every(isSound) ? '' : 'nodo con formato no válido';
}

function linksFault(links: unknown[], nodes: Set<unknown>): string {
  const [ids, pairs] = [new Set<unknown>(), new Set<string>()];
  for (const link of links) {
    if (!isRecord(link) || !isNewId(link.id, ids)) return 'conexión no válida';
    const { de, a } = link;
    if (!nodes.has(de) || !nodes.has(a) || de === a) return 'conexión no válida';
    // Stored ids may contain blanks, so joining them could confuse two pairs: 'a b' with 'c' and
    // 'a' with 'b c' would read the same. As JSON they differ.
    const pair = JSON.stringify([de, a]);
    if (pairs.has(pair)) return 'conexión repetida';
    pairs.add(pair);
  }
  return '';
}

/**
 * The first fault found, or an empty string for a sound list. A missing `v` counts as 1. One bad
 * flow condemns the list, and the pause after each flow lets other work in between.
 */
async function flujosMal({ v = 1, flujos }: Fields, known: Known, pause: Pause): Promise<string> {
  if (v !== 1 || !isList(flujos, FLOWS_MAX)) return 'formato de flujos no válido';
  const ids = new Set<unknown>();
  for (const flow of flujos) {
    if (!isRecord(flow) || !isNewId(flow.id, ids)) return 'flujo con formato no válido';
    const { titulo, creado, editado, nodos, enlaces } = flow;
    if (!isText(titulo, MAX_TITULO) || !isTime(creado) || !isTime(editado)) return 'flujo con formato no válido';
    if (!isList(nodos, NODES_MAX) || !isList(enlaces, LINKS_MAX)) return 'flujo con formato no válido';
    const nodeIds = new Set<unknown>();
    // The order matters: the nodes must have filled `nodeIds` before the links are held against
    // it.
    const fault = refused(flow, known) || nodesFault(nodos, nodeIds) || linksFault(enlaces, nodeIds);
    if (fault) return fault;
    await pause();
  }
  return '';
}

/**
 * A flow as one line: all nodes with as much of each text as fits, or, where not even empty ones fit, the first nodes.
 */
function linea({ ref, titulo, nodos, enlaces }: StoredFlow, texts: string[], room: number): string {
  // Writes the line for the first `count` nodes with at most `cap` code points of text each, and
  // marks it as `recortado` when a text or a node is missing.
  function withOnly(count: number, cap: number): string {
    let isCut = false;
    const shown = nodos.slice(0, count).map((node, at) => {
      const text = texts[at] ?? '';
      const texto = firstPoints(text, cap);
      const isWhole = texto === text;
      isCut ||= !isWhole;
      return {
        id: node.id,
        tipo: node.tipo,
        titulo: corta(node.titulo, MAX_TITULO),
        texto: isWhole ? text : `${texto}…`,
      };
    });
    // A link stays only when both its ends are shown, so the copy holds no link to a node that is
    // not in it.
    const ids = new Set(shown.map(({ id }) => id));
    return js({
      ref,
      titulo: corta(titulo, MAX_TITULO),
      nodos: shown,
      enlaces: enlaces.filter(({ de, a }) => ids.has(de) && ids.has(a)).map(({ de, a }) => [de, a]),
      ...((isCut || count < nodos.length) && { recortado: true }),
      ...(count < nodos.length && { nodosTotales: nodos.length }),
    });
  }

  /**
   * The line with so many nodes and so much of their texts; undefined when it does not fit. Most are far too long,
   * which shows without writing them.
   */
  function fitting(count: number, cap: number): string | undefined {
    // A lower bound: a code point takes at least one unit, and JSON does not shorten a text. Ten
    // texts of 5,000 units with a cap of 2,000 need 20,000 units, so with room for 12,000 the line
    // is not even built.
    const least = texts.slice(0, count).reduce((sum, text) => sum + Math.min(text.length, cap), 0);
    const line = least <= room ? withOnly(count, cap) : undefined;
    return line && line.length <= room ? line : undefined;
  }

  const all = nodos.length;
  // Three attempts, from the fullest to the barest: all nodes with texts up to the usual cap, all
  // nodes with a smaller common cap, then as many nodes as fit with empty texts.
  const line =
    fitting(all, MAX_TEXTO) ??
    fitting(
      all,
      largest(MAX_TEXTO, (cap) => !!fitting(all, cap)),
    ) ??
    fitting(
      largest(all, (count) => !!fitting(count, 0)),
      0,
    );
  if (line) return line;
  const motivo = 'no cabe en el tope de esta petición: lee el archivo';
  // Leaves a note in place of the flow, so the model learns that the reference exists and where to
  // look.
  return js({ ref: corta(ref, REFERENCE_MAX), omitido: true, motivo });
}

/**
 * Converts each text once, before `linea` tries its many lengths on the results. The pause after
 * each node matters because a single one may hold 100,000 units of HTML.
 */
async function lineOf(flow: StoredFlow, room: number, pause: Pause): Promise<string> {
  const texts: string[] = [];
  for (const { html } of flow.nodos) {
    // Two units make a code point at most, and one more tells that the text goes on.
    texts.push(corta(aTexto(html), 2 * (MAX_TEXTO + 1)));
    await pause();
  }
  return linea(flow, texts, Math.min(MAX_FLUJO, room));
}

/**
 * What `createCitations` needs to know of this page. `name` also picks the map of turn records
 * there, and `LINEA_MIN` is the room that `blockOf` holds back for each reference still to come.
 * The pattern takes `[flujo Alta]` as well as `[Flujos: Alta]`, and a reference cannot contain
 * brackets.
 */
export const flujos: CitedPage = {
  name: 'flujos',
  fault: flujosMal,
  citation: /\[\s*flujos?(?:\s*(:)\s*|\s+)([^\s[\]][^[\]]*)\]/gi,
  opening:
    `el usuario cita flujos de la página «Flujos» de ${APP_NAME} con el shortcode [flujo <referencia>]; ` +
    'cada shortcode significa EXACTAMENTE ese flujo: un grafo de nodos (tipo inicio/paso/decision/fin) y enlaces [de, a] ' +
    'en el sentido del flujo. Abajo va una COPIA',
  change: 'si te piden cambiar un flujo, describe el cambio para que el usuario lo haga en la página',
  renewal: 'vuelve a leer',
  title: 'FLUJOS CITADOS',
  them: 'los',
  first: '8 primeros flujos citados',
  none: 'ningún flujo',
  LINEA_MIN: 300,
  lineOf: (flow, room, pause) => lineOf(flow as StoredFlow, room, pause),
  unfound: (refs) =>
    `[FLUJOS — ninguna referencia citada existe en la página «Flujos»: ${js(refs)}. Si era una cita, la referencia está ` +
    'mal o el flujo se renombró.]',
};
