// New tokens for the direct Claude session of an earlier version.
import { firstText, numberOf, parseJson, recordOf } from '../../../base/json.ts';
import type { Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';
import { hideKey } from '../service/key.ts';
import type { OAuthSession, SessionStore } from './session.ts';

/** The public client id of the Claude Code CLI. It is no secret. */
const OAUTH_CLIENT = '9d1c250a-e61b-44d9-88ed-5944d1962f5e';
const TOKEN_PATH = '/v1/oauth/token';
const USUAL_LIFE_SECONDS = 3600;

async function requestTokens({ https, endpoints, clock }: Services, refreshToken: string): Promise<OAuthSession> {
  const { status, body } = await https({
    url: endpoints.anthropicConsole + TOKEN_PATH,
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ grant_type: 'refresh_token', refresh_token: refreshToken, client_id: OAUTH_CLIENT }),
    timeoutMs: waits.tokenRefresh,
    maxBytes: MiB,
  });
  const answer = recordOf(parseJson(body.toString()));
  const accessToken = status >= 200 && status < 300 && firstText(answer.access_token);
  if (!accessToken) {
    const reason = firstText(answer.error_description, answer.error) || `refresh ${status}`;
    throw new Error(hideKey(reason, refreshToken));
  }
  return {
    type: 'oauth',
    access_token: accessToken,
    refresh_token: firstText(answer.refresh_token) || refreshToken,
    expires_at: clock.now() + (numberOf(answer.expires_in) || USUAL_LIFE_SECONDS) * 1000,
  };
}

/** Makes the renewal. A refresh token may be good for one use only, so callers that overlap share one request. */
export function createOAuthRefresh(
  services: Services,
  store: Pick<SessionStore, 'saveSession' | 'revision'>,
): (session: OAuthSession) => Promise<OAuthSession> {
  let refreshing: Promise<OAuthSession> | undefined;

  async function refresh({ refresh_token }: OAuthSession): Promise<OAuthSession> {
    const revision = store.revision();
    const session = await requestTokens(services, refresh_token);
    // A sign-out or another sign-in in the meantime stands.
    if (store.revision() === revision) store.saveSession(session);
    return session;
  }

  return (session) => {
    refreshing ??= refresh(session).finally(() => {
      refreshing = undefined;
    });
    return refreshing;
  };
}
