// What the application says about a lost session.
import { houseName } from '../houses.ts';

export const ACCOUNTS_PAGE_PATH = '/modelos';

const CONNECTED_IN_THE_SERVICE = ['kimi', 'glm', 'qwen', 'meta', 'minimax'];

export function signedOutSentence(house: string, accountsPage: string): string {
  const casa = houseName(house);
  return CONNECTED_IN_THE_SERVICE.includes(house)
    ? `No hay sesión con ${casa}: se conecta en Redezod (${accountsPage}), no aquí.`
    : `No hay sesión con ${casa}. Entra desde el menú Cuentas → Iniciar sesión con ${casa} (aquí no se usan comandos).`;
}

export function subscriptionSentences(house: string, accountsPage: string) {
  const casa = houseName(house);
  return {
    renovada: `La cuenta de ${casa} se quedó sin sesión a mitad del trabajo; para seguir hace falta otra sesión de tu API de suscripciones.`,
    relevo: `La cuenta de ${casa} en uso se quedó sin sesión otra vez; tu API de suscripciones tiene otra cuenta de ${casa} disponible.`,
    'sin-datos': `La cuenta de ${casa} en uso se quedó sin sesión y ahora no se pudo consultar tu API de suscripciones para pasar a otra cuenta. Pulsa ▶ para reintentar.`,
    repetida: `Redezod da para la cuenta de ${casa} la misma credencial que ${casa} acaba de rechazar, aunque Redezod la muestre CONECTADA, y tu API de suscripciones no tiene ahora otra cuenta de ${casa} que pueda seguir. Vuelve a conectar esa cuenta en Redezod (${accountsPage}) y pulsa ▶.`,
    'sin-id': `La sesión de ${casa} falló y la API de suscripciones no dijo qué cuenta la dio, así que no se puede apartar para usar otra. Pulsa ▶ para reintentar.`,
    // These two have no full stop: the page goes on with words of its own.
    rotada: `La credencial de la cuenta de ${casa} se renovó sola (renovación programada)`,
    'rotada-sin-prueba': `No se pudo comprobar a tiempo la credencial de la cuenta de ${casa}`,
    final: `La cuenta de ${casa} en uso se quedó sin sesión otra vez tras renovarla; dejo de renovarla para no dar vueltas sin fin, y tu API de suscripciones no tiene otra cuenta de ${casa} que pueda seguir con este modelo. Revisa Redezod (${accountsPage}) y pulsa ▶ para reintentar.`,
  };
}

export type SubscriptionSentenceType = keyof ReturnType<typeof subscriptionSentences>;
