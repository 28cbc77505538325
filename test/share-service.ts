// The service for sharing, in memory and on loopback: every route, several people, and the relay of the phones.
//
//   const service = await startShareService();
//   const ana = service.join('ana@example.org');            // an account; once more for a second installation
//   const context = testContext({ services: ana.services });  // the real client reaches the service
//   await startApp(ana.app);                                 // the same for the whole application
//   await ana.call('/share/inbox');                          // as Ana, without an installation
//
//   const end = service.fail('silent', { route: '/share/vault-get', who: 'ana@example.org' });  // until `end()`
//   service.fail('lost', { times: 1 });                      // only the next request
//   service.fail({ refuse: 'stale', rev: 7 });  service.fail({ change: { title: '<b>' } });
//   const then = service.copy();  service.goBack(then);      // as if restored from a backup
//
//   const phone = service.phone('42');
//   phone.link(apiKey);  phone.say('Hola');  phone.received;  // each piece of a reply, once
//
// `requests` holds every body as it came, `state` what the service knows (share-service-state.ts).
//
// It refuses what is not signed by a published key of the sender. A put that is repeated after its answer was lost is
// "stale", like any other with an old base. Who leaves a vault share ends it, for only two have it.
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { type Fields, parseJson, recordOf } from '../src/base/json.ts';
import { httpsClient } from '../src/base/main/https.ts';
import type { Services } from '../src/base/main/services.ts';
import { sha256OfText } from '../src/base/sha256.ts';
import { MiB } from '../src/base/sizes.ts';
import type { AppOptions } from './app.ts';
import { testEndpoints } from './context.ts';
import { emptyState, idOf, type Member, routesFor, type ShareRoute, type ShareState } from './share-service-state.ts';

export type { ShareRoute, ShareState } from './share-service-state.ts';

/**
 * `silent` cuts the connection unheard, `held` keeps a request until the fault ends, `lost` acts and answers nothing,
 * and `cut` breaks the answer off. A refusal does not act, and carries its other fields; with a `status` and no `refuse`
 * it comes from a proxy. `change` lays fields over the usual answer.
 */
export type ShareFault =
  | 'silent'
  | 'held'
  | 'lost'
  | 'cut'
  | ({ refuse: string; status?: number } & Fields)
  | { status: number }
  | { change: Fields };

/** Every request, unless one of these says less. */
export interface FaultRange {
  route?: ShareRoute;
  who?: string;
  /** Ends by itself after so many requests. The client asks twice when it gets no answer. */
  times?: number;
}

export interface SharePerson {
  email: string;
  uid: string;
  key: string;
  /** What `testContext` and `testServices` take. */
  services: Pick<Services, 'https' | 'endpoints' | 'shareSignIn'>;
  /** What `startApp` takes. */
  app: Pick<AppOptions, 'env' | 'before'>;
  call(route: ShareRoute, body?: object): Promise<Fields>;
}

const MAX_BODY = 4 * MiB;

type Served = { status: number; body: string };

const json = (answer: Fields, status = answer.error === 'not_found' ? 404 : 200): Served => ({
  status,
  body: JSON.stringify({ ok: true, ...answer }),
});
const page = (status: number): Served => ({ status, body: `<html><body>${status}</body></html>` });

export async function startShareService() {
  const people = new Map<string, Member>();
  const faults = new Set<{ fault: ShareFault; left: number; over: AbortController } & FaultRange>();
  let lastUpdate = 0;

  /** The one that was switched on last. */
  function faultFor(route: string, who: string) {
    const found = [...faults]
      .reverse()
      .find((one) => (!one.route || one.route === route) && (!one.who || idOf(one.who) === who));
    if (found && --found.left === 0) faults.delete(found);
    return found;
  }

  function usual(member: Member, route: string, body: string): Served {
    const act = Object.entries(routesFor(service.state, member, people)).find(([path]) => path === route)?.[1];
    if (!act) return page(404);
    if (body.length > MAX_BODY) return json({ ok: false, error: 'unauthorized:body_too_large' });
    return json(act(recordOf(parseJson(body))));
  }

  function memberOf(authorization = ''): Member | undefined {
    const [, email = '', key] = /^(.*?):(.*)$/s.exec(Buffer.from(authorization.slice(6), 'base64').toString()) ?? [];
    const member = authorization.startsWith('Basic ') ? people.get(idOf(email)) : undefined;
    return member?.key === key ? member : undefined;
  }

  async function serve(route: string, member: Member, body: string, response: ServerResponse): Promise<void> {
    const found = faultFor(route, idOf(member.email));
    const fault = found?.fault;
    if (fault === 'silent') return void response.destroy();
    if (found?.fault === 'held') {
      await once(found.over.signal, 'abort');
      if (response.destroyed) return;
    }
    const isRefusal = typeof fault === 'object' && !('change' in fault);
    let answer = isRefusal ? refusal(fault) : usual(member, route, body);
    if (fault === 'lost') return void response.destroy();
    if (typeof fault === 'object' && 'change' in fault) {
      answer = json({ ...recordOf(parseJson(answer.body)), ...recordOf(fault.change) }, answer.status);
    }
    response.writeHead(answer.status, { 'Content-Length': Buffer.byteLength(answer.body) });
    if (fault === 'cut') response.write(answer.body.slice(0, -1), () => response.destroy());
    else response.end(answer.body);
  }

  const server = createServer(async (request, response) => {
    const { url = '', method, headers } = request;
    const body = await text(request);
    const member = memberOf(headers.authorization);
    service.requests.push({ route: url, who: member?.email ?? '', text: body, body: recordOf(parseJson(body)) });
    if (!member || method !== 'POST') response.writeHead(member ? 405 : 401).end();
    else await serve(url, member, body, response);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const service = {
    origin,
    state: emptyState(),
    /** Oldest first. `text` is the body as it came. */
    requests: [] as { route: string; who: string; text: string; body: Fields }[],

    /** Capital letters make no other person. */
    join(email: string): SharePerson {
      const id = idOf(email);
      const member = people.get(id) ?? { email, uid: people.size + 1, key: `${id}-key:ñ` };
      people.set(id, member);
      const signIn = { email, uid: String(member.uid), key: member.key };
      return {
        ...signIn,
        services: {
          https: httpsClient,
          endpoints: { ...testEndpoints, shareService: origin },
          shareSignIn: signIn,
        },
        app: {
          env: { ZUV_SHARE_EMAIL: email, ZUV_SHARE_UID: signIn.uid, ZUV_SHARE_KEY: member.key, SHARE_STANDIN: origin },
          before: ({ context }) => {
            context.services.endpoints.shareService = context.services.env.SHARE_STANDIN ?? '';
          },
        },
        call: async (route, body = {}) => recordOf(parseJson(usual(member, route, JSON.stringify(body)).body)),
      };
    },

    /** Answers how to end it. */
    fail(fault: ShareFault, { times = Number.POSITIVE_INFINITY, ...range }: FaultRange = {}): () => void {
      const one = { fault, left: times, over: new AbortController(), ...range };
      faults.add(one);
      return () => {
        faults.delete(one);
        one.over.abort();
      };
    },

    copy: (): ShareState => structuredClone(service.state),
    goBack(copy: ShareState): void {
      service.state = structuredClone(copy);
    },

    phone: (chatId: string) => ({
      /** Pastes the link key into the chat with the bot. */
      link(apiKey: string): void {
        service.state.telegram.links.set(chatId, sha256OfText(apiKey));
      },
      /** Goes nowhere from a chat without a link. */
      say(message: string): number {
        const { links, waiting } = service.state.telegram;
        const apiHash = links.get(chatId);
        const updateId = ++lastUpdate;
        if (apiHash) waiting.push({ updateId, chatId, text: message, apiHash });
        return updateId;
      },
      get received(): string[] {
        return [...service.state.telegram.delivered.values()]
          .filter((piece) => piece.chatId === chatId)
          .map((piece) => piece.text);
      },
    }),
  };
  onTestFinished(() => {
    server.close().closeAllConnections();
  });
  return service;
}

function refusal(fault: Fields): Served {
  const { refuse, status, ...more } = fault;
  const code = typeof status === 'number' ? status : undefined;
  return typeof refuse === 'string' ? json({ ok: false, error: refuse, ...more }, code) : page(code ?? 502);
}

export type ShareService = Awaited<ReturnType<typeof startShareService>>;
