// What the loop agent is told of itself and of the loops, in each of its turns.
import { APP_NAME } from '../../base/product.ts';
import { _trimWords, beginningOf } from '../../base/prose.ts';
import { path, quoted } from '../../turns/context/names.ts';
import { prose } from '../../turns/instructions/prose.ts';
import type { Loop } from '../records.ts';
import { DEFAULT_INTERVAL, fmtAgo } from '../times.ts';
import { LOOP_TYPES } from '../types.ts';

const RESULT_WORDS = 20;
/** How much of an error is told. An agent's whole output may stand in one. */
const ERROR_LENGTH = 300;

const ROLE = [
  `[ERES EL AGENTE DE BUCLES de ${APP_NAME}. NO eres ${APP_NAME}: tu único terreno son los BUCLES.`,
  'Puedes crearlos, editarlos, encenderlos/apagarlos y explicar sus informes. No abras agentes ni toques el Kanban.',
  'Bucles actuales:',
];
const NONE = '(no hay bucles)';

const TYPES = `Tipos disponibles: ${LOOP_TYPES.map(({ id, name }) => `${id} (${name})`).join(', ')}.`;
const DIRECTIVES =
  'Para CREAR: @@ZUV:loop_create:<BASE64 {"name","task","stopWhen","intervalMin"?,"gate"?}>@@ (stopWhen = cuándo se ' +
  'dará por terminado el bucle; ponlo SIEMPRE) · para EDITAR: @@ZUV:loop_update:<BASE64 ' +
  '{"name","task"?,"intervalMin"?,"enabled"?,"newName"?}>@@.';
/**
 * What this chat does not carry out. The instructions of every turn teach all directives, and tell agents never to say
 * that they cannot.
 */
const LIMITS = prose`
  "gate" is a shell command that runs before each pass, and the pass comes only when it exits with 0; write absolute
  paths in it. A loop with "carpeta" belongs to the workspace of that folder: loop_update does not reach it from here, so
  send the user to an agent of that workspace or to the list beside this chat. Of all other directives that you were
  taught, this chat carries out only those that report on your own task: for rules, skills, credentials, agents or the
  board, send the user to the manager's chat.`;
const LANGUAGE =
  'Responde al usuario en su idioma, breve y concreto, PERO trabaja internamente (planes, búsquedas, notas y prompts de ' +
  'los bucles) en INGLÉS: es más rápido y gasta menos tokens.]';

function lineOf(loop: Loop, now: number): string {
  const { name, enabled, mode, intervalMin, type, skills, folder, lastRunAt, lastError, lastResult } = loop;
  const schedule = mode === 'inf' ? 'infinito' : `cada ${intervalMin || DEFAULT_INTERVAL} min`;
  const known = skills?.length > 0 ? `, skills: ${skills.join('/')}` : '';
  const place = folder ? `, carpeta: ${path(folder)}` : '';
  const state = `${enabled ? 'ON' : 'OFF'}, ${schedule}, tipo ${type || 'stateless'}${known}${place}`;
  const error = lastError ? ` · error: ${beginningOf(lastError, ERROR_LENGTH)}` : '';
  // A rejected one begins with its error.
  const result =
    lastResult && !(lastError && lastResult.includes(lastError)) ? ` · ${_trimWords(lastResult, RESULT_WORDS)}` : '';
  return `· ${quoted(name)} [${state}] última pasada: ${lastRunAt ? fmtAgo(lastRunAt, now) : 'nunca'}${error}${result}`;
}

/** `loops` are those of every scope. */
export function buildLoopsAgentContext(loops: readonly Loop[], now: number): string {
  const known = loops.length > 0 ? loops.map((loop) => lineOf(loop, now)) : [NONE];
  return `\n\n${[...ROLE, ...known, '', TYPES, DIRECTIVES, LIMITS, LANGUAGE].join('\n')}`;
}
