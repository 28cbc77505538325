export const TITLE = 'Chat con el agente de bucles';
/** What has left it is listed under this name. */
export const IN_HISTORY = 'Agente de bucles';
export const PLACEHOLDER = 'Pide un bucle…';
export const WELCOME =
  'Soy el **agente de bucles**. Dime qué quieres vigilar o mejorar en bucle y lo creo; te iré dando aquí un informe ' +
  'corto de cada pasada.';

export const CHOOSE_MODEL = 'Elegir modelo del agente de bucles';
export const MODEL_CHOSEN = 'Agente de bucles: ';
export const APP_MODEL = 'modelo de la app';

export const QUEUE_UNCONFIRMED = 'No se pudo confirmar el guardado. La cola de bucles sigue pendiente.';
