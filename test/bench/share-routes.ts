// The service for sharing, for one person, as a bench needs it: it never fails, and tells what it was asked.
import { EventEmitter, once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { type Fields, recordOf } from '../../src/base/json.ts';
import { emptyState, type Member, routesFor } from '../share-service-state.ts';

export const USER: Member = { email: 'ana@example.org', uid: 1, key: 'key' };

/** Somebody else with an account, who has no computer. */
export const PEER: Member = { email: 'eva@example.org', uid: 2, key: 'key' };

export interface Answered {
  route: string;
  at: number;
  body: string;
}

export async function serveShares() {
  const state = emptyState();
  const routes: Record<string, (body: Fields) => Fields> = routesFor(
    state,
    USER,
    new Map([USER, PEER].map((member) => [member.email, member])),
  );
  const asked: string[] = [];
  const answers = new EventEmitter<{ answer: [Answered] }>();
  const server = createServer(async (request, response) => {
    const { url: route = '' } = request;
    asked.push(route);
    const answer = routes[route]?.(recordOf(JSON.parse(await text(request))));
    const body = JSON.stringify({ ok: true, ...answer });
    response.end(body);
    answers.emit('answer', { route, at: performance.timeOrigin + performance.now(), body });
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    state,
    /** The routes so far. */
    asked,
    /** For the application's environment. */
    env: {
      ZUV_SHARE_EMAIL: USER.email,
      ZUV_SHARE_UID: String(USER.uid),
      ZUV_SHARE_KEY: USER.key,
      SHARE_STANDIN: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    },
    /** The next answer from now on. */
    answered: async (): Promise<Answered> => (await once(answers, 'answer'))[0],
    close: () => void server.close().closeAllConnections(),
  };
}
