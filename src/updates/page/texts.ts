/*
 * Holds what the page says about updates. The fixed texts are chosen once, as the module loads;
 * those that name a version are functions, so that the caller supplies it, and they choose at each
 * call.
 */
import { APP_NAME } from '../../base/product.ts';
import { LANG } from '../../ui/page/index.ts';

/**
 * Spanish needs exactly 'es'; every other language gets the English text.
 */
const say = (es: string, en: string) => (LANG === 'es' ? es : en);

export const texts = {
  updating: say(`Actualizando ${APP_NAME}…`, `Updating ${APP_NAME}…`),
  waitsForBoard: say(
    'La actualización espera: el tablero no se puede guardar en la carpeta .zuv',
    'The update is waiting: the board cannot be saved into the .zuv folder',
  ),
  stuck: (version: string) =>
    say(
      `La versión ${version} está descargada, pero esta copia no puede instalarla sola.`,
      `Version ${version} is downloaded, but this copy cannot install it by itself.`,
    ),
  fetchIt: say('Descárgala una vez y no volverá a pasar.', 'Download it once and it will not happen again.'),
  lacksRoom: (version: string) =>
    say(
      `La versión ${version} no cabe en el disco. Libera espacio y se instalará sola.`,
      `There is no room on the disk for version ${version}. Free some, and it installs itself.`,
    ),
  download: say('Descargar', 'Download'),
  hide: say('Cerrar', 'Close'),
};
