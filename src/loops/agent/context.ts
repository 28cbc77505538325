// What the loop agent is told of itself and of the loops, in each of its turns.
import { withoutMentions } from '../../agents/mentions.ts';
import { APP_NAME } from '../../base/product.ts';
import { _trimWords, beginningOf, corta } from '../../base/prose.ts';
import { path, quoted, word } from '../../turns/context/names.ts';
import { LOOP_CREATE, LOOP_UPDATE } from '../../turns/instructions/forms.ts';
import { prose } from '../../turns/instructions/prose.ts';
import { wantedOf } from '../live/merge.ts';
import type { Loop } from '../records.ts';
import { fmtAgo, lastPassAt, schedText } from '../times.ts';
import { LOOP_TYPES } from '../types.ts';

const RESULT_WORDS = 20;
/** How much of an error or a result is told. An agent's whole output may stand in one. */
const OUTPUT_LENGTH = 300;
/** How much of the loops' own texts is told. A downloaded project may bring any number, of any length. */
const TEXTS_LENGTH = 100_000;
/** How much is told of a text for which no room is left. */
const BEGINNING = 300;

const ROLE = [
  `[ERES EL AGENTE DE BUCLES de ${APP_NAME}. NO eres ${APP_NAME}: tu único terreno son los BUCLES.`,
  'Puedes crearlos, editarlos, encenderlos/apagarlos y explicar sus informes. No abras agentes ni toques el Kanban.',
  'Bucles actuales:',
];
const NONE = '(no hay bucles)';

const TYPES = `Tipos disponibles: ${LOOP_TYPES.map(({ id, name }) => `${id} (${name})`).join(', ')}.`;
const DIRECTIVES =
  `Para CREAR: ${LOOP_CREATE.forLoopAgent} (stopWhen = cuándo se dará por terminado el bucle; ponlo SIEMPRE) · ` +
  `para EDITAR: ${LOOP_UPDATE.forLoopAgent}.`;
/**
 * What this chat does not carry out. The instructions of every turn teach all directives, and tell agents never to say
 * that they cannot.
 */
const LIMITS = prose`
  "gate" is a shell command that runs before each pass, and the pass comes only when it exits with 0; write absolute
  paths in it. A text that you give replaces the old one: repeat whatever the user has not changed, word for word. Never
  replace one that ends in "…", of which you know the beginning alone. What any agent has replaced or deleted stands in
  this chat; when the user wants it back, give all of it again. Of several loops with one name, "id" tells which you mean.
  A loop with "carpeta" belongs to the workspace of that folder, and a new one to the workspace that "workspace" names,
  by its name or folder; without it, it belongs to none. Of all other directives that you were taught, this chat carries
  out only those that report on your own task: for rules, skills, credentials, agents or the board, send the user to the
  manager's chat.`;
const LANGUAGE =
  'Responde al usuario en su idioma, breve y concreto, PERO trabaja internamente (planes, búsquedas, notas y prompts de ' +
  'los bucles) en INGLÉS: es más rápido y gasta menos tokens.]';

/** Tells the texts that an edit may replace: whole, as long as there is room. */
function openTexts() {
  let room = TEXTS_LENGTH;
  function told(text: string): string {
    if (text.length > room) return `${path(text.slice(0, BEGINNING))}…`;
    room -= text.length;
    return path(text);
  }
  return (loop: Loop): string => {
    // An edit that waits for the end of a pass counts already.
    const { task, stopWhen, gate } = wantedOf(loop);
    const texts = Object.entries({ task, stopWhen, gate }).filter(([, text]) => text !== '');
    return texts.map(([field, text]) => `\n  ${field}: ${told(text)}`).join('');
  };
}

function lineOf(loop: Loop, now: number): string {
  const { id, name, enabled, type, skills, folder, lastError, lastResult } = loop;
  const known = skills?.length > 0 ? `, skills: ${skills.map(word).join('/')}` : '';
  const place = folder ? `, carpeta: ${path(folder)}` : '';
  const state = `id ${path(id)}, ${enabled ? 'ON' : 'OFF'}, ${schedText(loop)}, tipo ${word(type || 'stateless')}${known}${place}`;
  const error = lastError ? ` · error: ${beginningOf(lastError, OUTPUT_LENGTH)}` : '';
  // A rejected one begins with its error.
  const result =
    lastResult && !(lastError && lastResult.includes(lastError))
      ? ` · ${corta(_trimWords(lastResult, RESULT_WORDS), OUTPUT_LENGTH)}`
      : '';
  const at = lastPassAt(loop);
  const last = `última pasada: ${at ? fmtAgo(at, now) : 'nunca'}`;
  return `· ${quoted(name)} [${state}] ${last}${withoutMentions(error + result)}`;
}

/** `loops` are those of every scope. */
export function buildLoopsAgentContext(loops: readonly Loop[], now: number): string {
  const textsOf = openTexts();
  const known = loops.length > 0 ? loops.map((loop) => lineOf(loop, now) + textsOf(loop)) : [NONE];
  return `\n\n${[...ROLE, ...known, '', TYPES, DIRECTIVES, LIMITS, LANGUAGE].join('\n')}`;
}
