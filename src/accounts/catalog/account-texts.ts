// Texts about the accounts behind the models.

const ACCOUNTS_KEY = /\bzuv_[\w-]{20}[\w-]*/g;
const KEY_IS_STORED = '[clave de suscripciones guardada de forma cifrada]';

/** When a limit starts again, in local time; empty for what is no time. */
export function fmtReset(time: string | number): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return '';
  return `reinicia ${date.toLocaleString('es-ES', { weekday: 'short', hour: '2-digit', minute: '2-digit' })}`;
}

export const redactSubscriptionKeys = (text: string): string => text.replace(ACCOUNTS_KEY, KEY_IS_STORED);
