import { attemptAsync } from '../../base/answer.ts';
import { type Fields, isRecord, parseJson, textOf } from '../../base/json.ts';
import type { Services } from '../../base/main/services.ts';
import { APP_NAME } from '../../base/product.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { ShareAnswer, ShareService } from '../../vault/main/ports.ts';
import { inOneSentence } from '../members.ts';

const ANSWER_MAX = 8 * MiB;

const ATTEMPT = 20_000;
/** The time for what is sealed, for the service is slow to take a few hundred kilobytes of it. */
const SEALED_ATTEMPT = 90_000;
const SEALED = /^\/share\/(vault|key)/;

/** Says which settings this installation lacks to share anything, and what to do; empty when it lacks none. */
export function missingShareSetting({ endpoints, shareSignIn }: Services): string {
  const missing = [
    !endpoints.shareService && 'ZUV_SHARE_ORIGIN (su dirección https)',
    !shareSignIn.email && 'ZUV_SHARE_EMAIL (tu correo)',
    !shareSignIn.key && 'ZUV_SHARE_KEY (tu clave)',
  ].filter((each) => each !== false);
  if (missing.length === 0) return '';
  const need = 'Para compartir y para usar Telegram hace falta una cuenta en un servicio para compartir.';
  return `${need} Si la tienes, vuelve a abrir ${APP_NAME} con estas variables de entorno: ${inOneSentence(missing)}.`;
}

/** The service's name in texts; empty when there is none. */
export const shareServiceName = ({ endpoints }: Services): string =>
  endpoints.shareService && new URL(endpoints.shareService).host;

/** `ok` is true only where the service said so, and `error` is a text. Everything else is as it came. */
const answerOf = ({ error, ...fields }: Fields): ShareAnswer => ({
  ...fields,
  ok: fields.ok === true,
  ...(textOf(error) && { error: textOf(error) }),
});

export function createShareService({ services }: Pick<MainContext, 'services'>): ShareService {
  const { endpoints, shareSignIn } = services;
  const { email, uid, key } = shareSignIn;
  const isSetUp = !missingShareSetting(services);
  const headers = {
    Authorization: `Basic ${Buffer.from(`${email}:${key}`).toString('base64')}`,
    'Content-Type': 'application/json',
    Accept: 'application/json',
  };

  /** Asks the service. Undefined when no answer came. A redirect is none: it is never followed. */
  async function post(path: string, body: string, maxBytes: number, timeoutMs: number) {
    const url = endpoints.shareService + path;
    const answer = await attemptAsync(() =>
      services.https({ url, method: 'POST', headers, body, maxBytes, timeoutMs }),
    );
    return answer && (answer.status < 300 || answer.status > 399) ? answer : undefined;
  }

  return {
    account: isSetUp ? { email, uid } : null,
    async shareCall(path, request = {}, maxBytes = ANSWER_MAX, timeoutMs = 0) {
      if (!isSetUp) return { ok: false, error: 'not_set_up' };
      const body = JSON.stringify(request);
      const limit = timeoutMs || (SEALED.test(path) ? SEALED_ATTEMPT : ATTEMPT);
      const answer = (await post(path, body, maxBytes, limit)) ?? (await post(path, body, maxBytes, limit));
      const fields = parseJson(answer?.body.toString());
      if (answer?.status === 200 && isRecord(fields)) return answerOf(fields);
      const said = isRecord(fields) ? textOf(fields.error) : '';
      return { ok: false, error: said || `http_${answer?.status ?? 0}` };
    },
  };
}
