import { APP_NAME } from '../base/product.ts';
import { KEPT_PROJECT } from './kept.ts';

/** What the user reads before the other person is ready. The service keeps nothing, so nothing would come later. */
const NOT_READY = `Todavía no se ha compartido nada: antes esa persona tiene que actualizar ${APP_NAME} y conectarse.`;

/** What the user reads when his account is refused. It stands in the settings: no window signs him in again. */
export const signInFailure = (service: string) =>
  `${service} ya no acepta tu cuenta: renueva las variables de entorno ZUV_SHARE_EMAIL y ZUV_SHARE_KEY, y vuelve a abrir ${APP_NAME}.`;

/** The sentences by their codes. `service` is the name of the service for sharing. */
const failures = (service: string) =>
  new Map([
    ['self_share', 'Ese eres tú.'],
    ['empty', 'Ahí no hay ninguna credencial que compartir.'],
    ['kept', `Lo que hay en «${KEPT_PROJECT}» no se comparte.`],
    ['peer_not_ready', NOT_READY],
    ['no_keys', NOT_READY],
    ['busy', 'Hay otra operación en curso, prueba otra vez.'],
    [
      'too_large',
      'Eso pesa demasiado para compartirlo de una vez: comparte credenciales sueltas en vez del espacio entero.',
    ],
    ['no_sign', 'No se pudo firmar el envío en este ordenador.'],
    ['no_local_state', 'No se pudo guardar en este ordenador con quién se comparte, así que no se ha compartido nada.'],
    ['no_such_user', `No hay ningún usuario de ${service} con ese email.`],
    ['http_0', `${service} no ha respondido a tiempo. Vuelve a intentarlo: si el espacio de trabajo es grande, tarda.`],
    ['http_502', `${service} ha fallado (502). Inténtalo en un minuto.`],
    ['http_401', signInFailure(service)],
  ]);

/** What the user reads when credentials could not be shared. */
export function shareFailure(code: string, service: string): string {
  const [, status] = /^http_(\d+)$/.exec(code) ?? [];
  const otherwise = status
    ? `${service} ha respondido con un error (${status}). Inténtalo otra vez.`
    : `No se pudo compartir: ${code || 'error'}`;
  return failures(service).get(code) ?? otherwise;
}

export const LEAVING = 'Se dejará de compartir en cuanto responda el servicio.';

/** What the user reads when a share goes on. `account` is the one that it belongs to, unless he is signed in there. */
export function endFailure(code = '', isOwner = true, account = ''): string {
  if (code === 'http_0' && !isOwner) return LEAVING;
  const reasons = new Map([
    ['other_account', `: se comparte con tu cuenta ${account}`],
    ['http_0', ': el servicio no responde. Sigue en la lista'],
  ]);
  return `No se pudo dejar de compartir${reasons.get(code) ?? ''}`;
}
