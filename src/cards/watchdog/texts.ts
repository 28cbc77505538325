// What the watchdog says: on a card that it parks, in its chat, and in passing.

export const REASONS = {
  stopped: 'detuviste su agente: revisa lo hecho y pulsa ▶ para seguir',
  failed: 'no pudo seguir: mira el aviso en su chat y pulsa ▶',
  noAgent: 'su agente ya no existe: revisa el trabajo y pulsa ▶ para seguir',
  notOpened: 'su agente no se pudo abrir: revisa y pulsa ▶ para seguir',
  noWorkspace: 'su espacio de trabajo no estuvo disponible en un día: pulsa ▶ para seguir',
  noProgress: 'sin avance tras varios intentos: revisa lo hecho y pulsa ▶ para seguir',
  notClosed:
    'el agente terminó sin cerrarla (ya se le pidió cerrarla y verificarla): comprueba si está hecha y márcala, o pulsa ▶',
  groupNoProgress: 'casi un día de reintentos sin avanzar: revisa y pulsa ▶ para seguir',
  groupNotClosed: 'terminó sin cerrarla (ya se le pidió verificarla): comprueba si está hecha y márcala, o pulsa ▶',
} as const;

/** In a chat, for a card that did not go to "Para revisar". */
export const NOTICES = {
  givenUp: '⚠ Llevo casi un día reintentando esta tarea sola sin conseguir avanzar. La dejo en pausa; ▶ la retoma.',
  blocked: '⚠ Llevo casi un día sin poder avanzar esta tarea. La dejo en pausa; ▶ la retoma.',
  unconfirmed: '⚠ Sin confirmar. Pulsa ▶.',
  groupGivenUp: '⚠ Llevo casi un día reintentando estas tareas sin conseguir avanzar. Las dejo en pausa; ▶ las retoma.',
} as const;

const NAME_MAX = 40;

const taskIn = (title: string, workspace = '') =>
  `Tarea «${title.slice(0, NAME_MAX)}»${workspace && ` («${workspace}»)`}`;

export const waitsForWorkspace = (title: string, workspace?: string) =>
  `${taskIn(title, workspace)}: su espacio de trabajo aún no está disponible. Sigo intentándolo sola.`;

export const workspaceGivenUp = (title: string, workspace?: string) =>
  `⚠ ${taskIn(title, workspace)}: llevo un día sin poder abrir su espacio de trabajo. La dejo en pausa; ▶ la retoma.`;
