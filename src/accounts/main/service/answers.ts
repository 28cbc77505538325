// What one exchange with the accounts service came to: its answer, its verdict, or a failure in transport.
import { codeOf, messageOf } from '../../../base/answer.ts';
import { type Fields, isRecord, numberOf, parseJson, recordOf, textOf } from '../../../base/json.ts';
import type { HttpsResponse } from '../../../base/main/https.ts';
import { MiB } from '../../../base/sizes.ts';
import { sanitizeProviderDiagnostic } from '../../failures/diagnostic.ts';
import { type ClientError, EXHAUSTED_CODE, esEstadoTransitorio } from '../../failures/quota.ts';
import { idText } from './credential.ts';
import { hideKey } from './key.ts';
import { STRANGER_LISTENS } from './listener.ts';

/** The longest answer, in characters. */
export const BODY_MAX = MiB;
const SAID_MAX = 400;
const DETAIL_MAX = 200;
const SERVICE = 'la API de suscripciones';
const NOT_SENT =
  'Tu clave de Redezod no se ha enviado: en el puerto de su servicio escucha un programa de otro usuario de este ' +
  'ordenador. Arranca el servicio con tu propio usuario, en otro puerto si hace falta (QOR_MODELOS_LOCAL), o desactiva ' +
  'las cuentas de Redezod.';

type Facts = Omit<ClientError, keyof Error>;

const clientError = (message: string, facts: Facts): ClientError => Object.assign(new Error(message), facts);

const transportError = (message: string, code: string, facts?: Partial<Facts>) =>
  clientError(message, { code, status: 0, transitorio: true, transporte: true, ...facts });

const tooLarge = () => transportError(`${SERVICE} envió una respuesta demasiado grande`, 'response_too_large');

export const outOfBudget = () => transportError(`${SERVICE} no contestó a tiempo`, 'sin_presupuesto');

/** A piece of the text, masked before it is cut: half a secret would no longer be recognised. */
const detailOf = (text: string, key: string) => sanitizeProviderDiagnostic(hideKey(text, key)).slice(0, DETAIL_MAX);

export function connectionFailure(failure: unknown, key: string): ClientError {
  const code = codeOf(failure);
  if (code === 'timeout') return transportError(`${SERVICE} tardó demasiado en contestar`, code);
  if (code === 'response_too_large') return tooLarge();
  if (code === STRANGER_LISTENS) return clientError(NOT_SENT, { code, status: 0, transitorio: false, needsUser: true });
  const message = `no se pudo hablar con ${SERVICE}${code ? ` (${code})` : ''}`;
  return transportError(message, code || 'red', { detalle: detailOf(messageOf(failure), key) });
}

const isSuccess = (status: number) => status >= 200 && status < 300;

const isLease = ({ pathname }: URL) => pathname.endsWith('/credential');

/**
 * What may be quoted of an answer. A lease that was cut short, or stands behind a server's warning, is no JSON and
 * still holds tokens of any length.
 */
const quotablePart = (url: URL, body: string) => (isLease(url) ? (body.split('{', 1)[0] ?? '') : body);

/** The failure when a proxy or a portal answers. Only a lasting refusal, like a 401, counts as the service's own. */
function foreignPage({ status, headers }: HttpsResponse, body: string, key: string): ClientError {
  const type = textOf(headers['content-type']).split(';')[0]?.trim() || 'sin tipo';
  const passing = isSuccess(status) || esEstadoTransitorio(status);
  return clientError(`${SERVICE} respondió HTTP ${status} con ${hideKey(type, key)} (no es JSON)`, {
    code: 'respuesta_no_json',
    status,
    transitorio: passing,
    transporte: passing,
    detalle: detailOf(body, key),
  });
}

function verdict(httpStatus: number, body: Fields, key: string): ClientError {
  const unnamed = `http_${httpStatus}`;
  const said = hideKey(textOf(body.message) || textOf(body.error) || unnamed, key).slice(0, SAID_MAX);
  const code = hideKey(textOf(body.code), key) || unnamed;
  const status = numberOf(recordOf(body.data).status) || httpStatus;
  const transitorio = esEstadoTransitorio(status) && code !== EXHAUSTED_CODE;
  return clientError(`${SERVICE} respondió HTTP ${httpStatus}: ${said}`, { code, status, transitorio });
}

function isListing({ accounts }: Fields): boolean {
  if (!Array.isArray(accounts)) return false;
  const ids = new Set<number>();
  return accounts.every((account) => {
    const { id, provider, status, paused } = recordOf(account);
    if (typeof id !== 'number' || !Number.isInteger(id) || id <= 0 || ids.has(id)) return false;
    ids.add(id);
    return textOf(provider) !== '' && typeof status === 'string' && typeof paused === 'boolean';
  });
}

function isCredentialFor(query: URLSearchParams, answer: Fields): boolean {
  const given = [recordOf(answer.account).id, answer.account_id].filter((id) => id !== undefined && id !== null);
  const ids = given.map(idText);
  const account = query.get('id') ?? ids[0] ?? '';
  const isOneAccount = ids.length > 0 && ids.every((id) => id === account) && /^[1-9]\d*$/.test(account);
  return isOneAccount && textOf(answer.access_token) !== '' && answer.provider === query.get('provider');
}

function respuestaValida(url: URL, answer: unknown): answer is Fields {
  if (!isRecord(answer)) return false;
  if (url.pathname.endsWith('/connect')) return isListing(answer);
  return !isLease(url) || isCredentialFor(url.searchParams, answer);
}

/** The answer that the route promises. Throws a `ClientError`, in which the key that was sent never stands. */
export function readAnswer(url: URL, response: HttpsResponse, key: string): Fields {
  const body = response.body.toString();
  if (body.length > BODY_MAX) throw tooLarge();
  const answer = body ? parseJson(body) : {};
  if (answer === undefined) throw foreignPage(response, quotablePart(url, body), key);
  if (!isSuccess(response.status)) throw verdict(response.status, recordOf(answer), key);
  if (respuestaValida(url, answer)) return answer;
  // No detail: such a body may be a whole credential.
  throw transportError(`${SERVICE} dio una respuesta que no es la de esta ruta`, 'respuesta_invalida', { status: 200 });
}
