import { APP_NAME } from '../base/product.ts';

const SERVICE = 'El servicio para compartir';

const FAILURES = new Map([
  ['self_share', 'Ese eres tú.'],
  ['empty', 'Ahí no hay ninguna credencial que compartir.'],
  ['peer_not_ready', `La compartición se entregará cuando esa persona actualice ${APP_NAME} y se conecte.`],
  ['no_keys', `La compartición se entregará cuando esa persona actualice ${APP_NAME} y se conecte.`],
  ['busy', 'Hay otra operación en curso, prueba otra vez.'],
  [
    'too_large',
    'Eso pesa demasiado para compartirlo de una vez: comparte credenciales sueltas en vez del espacio entero.',
  ],
  ['no_sign', 'No se pudo firmar el envío en este ordenador.'],
  ['no_such_user', 'Ese correo no tiene cuenta en el servicio para compartir.'],
  ['http_0', `${SERVICE} no ha respondido a tiempo. Vuelve a intentarlo: si el espacio de trabajo es grande, tarda.`],
  ['http_502', `${SERVICE} ha fallado (502). Inténtalo en un minuto.`],
  ['http_401', 'Tu sesión en el servicio para compartir ha caducado: vuelve a iniciarla.'],
]);

/** What the user reads when credentials could not be shared. */
export function shareFailure(code: string): string {
  const [, status] = /^http_(\d+)$/.exec(code) ?? [];
  const otherwise = status
    ? `${SERVICE} ha respondido con un error (${status}). Inténtalo otra vez.`
    : `No se pudo compartir: ${code || 'error'}`;
  return FAILURES.get(code) ?? otherwise;
}
