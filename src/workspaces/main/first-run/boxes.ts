import { APP_NAME } from '../../../base/product.ts';
import type { MainContext } from '../../../bridge/main/context.ts';

export interface Box {
  message: string;
  detail?: string;
  buttons: string[];
}

export const RETRY = 'Reintentar';
export const PICK = 'Elegir carpeta';
export const PICK_ANOTHER = 'Elegir otra carpeta';
export const USE_ANYWAY = 'Usar igualmente';
const QUIT = 'Salir';

export const PICKER = {
  title: `Elige la carpeta de ${APP_NAME}`,
  message: 'Aquí se guardarán tus espacios de trabajo, proyectos, chats, tarjetas y skills.',
  buttonLabel: 'Usar esta carpeta',
};

export const NOTHING_PICKED: Box = {
  message: `Tienes que elegir una carpeta para usar ${APP_NAME}.`,
  detail: 'Todo lo que crees se guardará dentro de esa carpeta.',
  buttons: [PICK, QUIT],
};

export const NOT_PROVEN: Box = {
  message: 'No se puede confirmar que esa carpeta sea la tuya.',
  detail: 'Elígela con el selector si lo es.',
  buttons: [PICK],
};

export const CLOUD_SYNCED: Box = {
  message: 'Esta carpeta se sincroniza con la nube.',
  detail:
    'Funciona, pero tus chats, tarjetas y la bóveda (con sus claves) se copiarán a ese servicio. Si prefieres que no salgan de este Mac, elige una carpeta local.',
  buttons: [USE_ANYWAY, 'Elegir otra'],
};

/** `code` is that of the failure when the folder is unreachable, not missing. */
export function lostRootBox(path: string, code?: string): Box {
  const advice = code
    ? 'Si macOS pidió permiso para esa carpeta, concédelo en Ajustes del Sistema › Privacidad y seguridad y pulsa «Reintentar».'
    : 'Si está en un disco externo o en la nube, conéctalo y pulsa «Reintentar».';
  return {
    message: code
      ? `No se puede abrir tu carpeta de ${APP_NAME} (${code}).`
      : `No se encuentra tu carpeta de ${APP_NAME}.`,
    detail: `${path}\n\n${advice} También puedes elegir otra carpeta.`,
    buttons: [RETRY, PICK, QUIT],
  };
}

export function failureBox(detail: string): Box {
  return { message: 'No se pudo preparar esa carpeta.', detail, buttons: [PICK_ANOTHER, QUIT] };
}

/** The label of the pressed button. Dismissing the box answers the last one. */
export async function ask({ shell }: MainContext, box: Box): Promise<string | undefined> {
  const pressed = await shell.dialogs.message({
    title: APP_NAME,
    ...box,
    defaultId: 0,
    cancelId: box.buttons.length - 1,
  });
  return box.buttons[pressed];
}
