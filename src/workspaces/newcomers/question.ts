// What the user reads before anything of a stranger's folder runs. Its texts are the stranger's too.
import { type Detailed, linesFor } from '../../ui/names.ts';
import type { Brought } from '../channels.ts';
import type { NewcomerQuestion } from './records.ts';

/**
 * Matches whatever has no ink or turns the direction of others, and accents piled high enough to cover the lines above.
 */
const UNSEEN = /[\p{C}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]+|(?<=\p{M}{2})\p{M}+/gu;

const LONGEST = 110;
/** How much of a long text's end is shown: what it does mostly stands there. */
const ENDING = 40;
/** How much of a text is looked at: a megabyte is not even searched. */
const LOOKED_AT = 2000;

/** How many workspaces may tell one thing a line. Of more, the dialog gives each a single line. */
const FEW = 4;
const LINES = 9;
const MOST_SKILLS = 6;

const MAY_IT =
  'Esto es nuevo en este equipo. ¿Permites que funcione sin volver a preguntarte? Hasta entonces no se usa nada de ello.';
const WITHOUT = 'Si dices que no, tampoco valen los permisos ni las skills del proyecto.';
const WAY_BACK = 'Para cambiar de idea, elimina el espacio de trabajo, conserva su carpeta y créalo de nuevo.';
const MAY_NEWS =
  'Esto es nuevo en una carpeta que ya usas; puede haber llegado con un git pull. ¿Permites que funcione sin volver a preguntarte? Hasta entonces no se usa nada de ello.';
const ELSE_AS_BEFORE = 'Si dices que no, todo lo demás sigue como hasta ahora.';
const WITHOUT_SETTINGS =
  'Mientras no lo permitas, tampoco valen los permisos ni las skills del proyecto; todo lo demás sigue como hasta ahora.';
const WORK_GOES_ON =
  'Si dices que sí, sigue también lo que estaba en marcha, aunque ya se haya terminado en la carpeta original.';
const IN_COPY =
  'Esta carpeta de datos es una copia, y esto estaba en marcha cuando se hizo. Puede que ya esté terminado. ¿Permites que siga aquí?\n\nSi dices que no, queda parado. Para seguir con algo, escribe «continúa» en su chat, pulsa ▶ en su tarjeta o enciende su bucle.';
const SWITCH_ON = 'Los bucles quedan apagados, y puedes encenderlos cuando quieras.';
const ROOT_AGAIN = 'Sobre la carpeta raíz de datos volveré a preguntar en el próximo inicio.';

/** A stranger's text for a question: it hides and turns nothing of what the question says. */
export const inkOf = (text: string) => text.replace(UNSEEN, ' ').trim();

function readable(text: string): string {
  const ends = text.length > LOOKED_AT ? `${text.slice(0, LOOKED_AT / 2)}…${text.slice(-LOOKED_AT / 2)}` : text;
  const letters = [...inkOf(ends)];
  if (letters.length <= LONGEST) return letters.join('');
  return `${letters.slice(0, LONGEST - ENDING).join('')} … ${letters.slice(-ENDING).join('')}`;
}

/** What one workspace brings, as the question tells it. `others` are the application's own words. */
export function bringingOf(name: string, brought: Brought, others: string[], count: number): Detailed {
  const { commands, servers, skills, places } = brought;
  const running = [
    ...commands.map((command) => `Comando: ${readable(command)}`),
    ...servers.map((server) => `Servidor: ${readable(server)}`),
    ...places.map((place) => `Sus agentes leerían o guardarían en otra carpeta de este equipo: ${readable(place)}`),
  ];
  // The short ones first: a long command must not push them out of sight.
  const lines = [
    ...others,
    ...(skills.length > 0 ? [`Skills: ${linesFor(skills, MOST_SKILLS).map(readable).join(', ')}`] : []),
    ...linesFor([...new Set(running)], Math.floor(LINES / count)),
  ];
  return { name: readable(name), lines: count > FEW ? [lines.join(' · ')] : lines };
}

function waysBack(about: Detailed[], withRoot: boolean): string[] {
  const isRootAlone = withRoot && about.length === 1;
  return [...(isRootAlone ? [] : [WAY_BACK]), ...(withRoot ? [ROOT_AGAIN] : [])];
}

/** `hasWork`: something is unfinished in the data root itself, which may be an export copy of the user's own. */
export function questionAbout(about: Detailed[], withRoot: boolean, hasWork: boolean): NewcomerQuestion {
  const lines = [...(hasWork ? [WORK_GOES_ON] : []), WITHOUT, ...waysBack(about, withRoot)];
  return { about, text: `${MAY_IT}\n\n${lines.join(' ')}` };
}

/** The question about what was unfinished in the user's own data root when he copied it. */
export const questionAboutCopy = (about: Detailed[]): NewcomerQuestion => ({ about, text: IN_COPY });

/**
 * The question about what has reached folders that brought nothing. `withSettings`: there is more than loops, and
 * without a yes all that the project has set up for `claude` is left out.
 */
export function questionAboutNews(about: Detailed[], withRoot: boolean, withSettings: boolean): NewcomerQuestion {
  const ways = withSettings ? [WITHOUT_SETTINGS, ...waysBack(about, withRoot)] : [ELSE_AS_BEFORE, SWITCH_ON];
  return { about, text: `${MAY_NEWS}\n\n${ways.join(' ')}` };
}
