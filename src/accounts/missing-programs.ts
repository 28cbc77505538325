// What the user reads when the agents' programs could not be installed.
import { messageOf } from '../base/answer.ts';

const PACKAGES = { claude: '@anthropic-ai/claude-code', codex: '@openai/codex' };

/** Ends a sign-in that needs the program. */
export const notInstalled = (program: keyof typeof PACKAGES, failure: unknown): string =>
  `No se pudo iniciar sesión. Falta el programa «${program}»: vuelve a intentarlo, o instálalo tú con «npm install -g ${PACKAGES[program]}». (${messageOf(failure)})`;

/** Ends the preparation that each start begins. It comes as a line of progress, and the page knows it by its text. */
export const NOT_PREPARED =
  'No se pudo terminar de preparar Telvano. Comprueba tu conexión e inicia sesión: lo que falte se descargará entonces.';
