// On the local platform the tray shows the use of the account that the engine would really use, as the accounts web
// service reads it. Nothing here starts a model, and no number is ever made up.
import { attempt, attemptAsync } from '../../../../base/answer.ts';
import { type Fields, isRecord, parseJson } from '../../../../base/json.ts';
import { MiB } from '../../../../base/sizes.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import { providerForModel } from '../../../providers.ts';
import type { ModelId, Provider } from '../../../records.ts';
import { waits } from '../../../waits.ts';
import { numberIn, takeList, takeUsage, useOfHouse, type WebBase, type WebUse } from './readings.ts';
import { createWebSession, type WebSession } from './session.ts';

export interface WebUsagePorts {
  /** Called after every change of what is known. */
  alCambiar(): void;
  /** Whether the engine sets that account aside for that model. */
  excluye(provider: Provider, model: ModelId, account: number): boolean;
}

export interface WebUsage {
  /** Begins to look, once; it then goes on by itself. */
  arranca(): void;
  /** The use to show for a model. Undefined: the application's own readings hold. Null: there is no number to show. */
  para(model: ModelId): WebUse | null | undefined;
  etiqueta(model: ModelId): string;
}

interface Base extends WebBase {
  sid: string;
  /** When the list was accepted; never while there is none. */
  listAt?: number;
}

interface Answer {
  /** 0 when none arrived. */
  status: number;
  body: Fields;
  /** The server's time in milliseconds; 0 when it did not tell. */
  date: number;
}

const LABELS: Partial<Record<Provider, string>> = {
  claude: 'Claude',
  codex: 'ChatGPT',
  grok: 'Grok',
  glm: 'GLM',
  kimi: 'Kimi',
  qwen: 'Qwen',
  meta: 'Meta',
};
const LISTA_VIEJA_MS = 30 * 60_000;
/** The list is asked for at every second look, and at every look while there is none. */
const LIST_AGAIN = 9 * 60_000;
const FIRST_LIST_AGAIN = 5 * 60_000 - 5_000;
const ASKED_LATELY = 30_000;

export function createWebUsage(context: MainContext, ports: WebUsagePorts): WebUsage {
  const { clock, https, endpoints } = context.services;
  const session = createWebSession(context, lookAnew);
  let base: Base | undefined;
  let offset = 0;
  let arrivals = 0;
  let inFlight = false;
  let started = false;
  /** The revision of the session file that the service has refused. */
  let vetoed: number | undefined;
  let listAskedAt = Number.NEGATIVE_INFINITY;
  let lastTick = Number.NEGATIVE_INFINITY;

  const isUsable = (held: WebSession | null): held is WebSession => !!held && !held.showOnly && held.mtime !== vetoed;

  function suelta(): void {
    const had = base;
    base = undefined;
    listAskedAt = Number.NEGATIVE_INFINITY;
    if (had) ports.alCambiar();
  }

  function lookAnew(): void {
    const held = session();
    if (held && !held.showOnly && held.sid === base?.sid) return;
    suelta();
    if (isUsable(held)) void tic();
  }

  /** Does the work once whoever is asking now has its answer. */
  const soon = (work: () => void) => void clock.after(0, work);

  async function ask(route: string, sid: string, timeoutMs: number, body?: string): Promise<Answer> {
    const answer = await attemptAsync(() =>
      https({
        url: `${endpoints.accountsService}/api/native/modelos/api/${route}`,
        method: body ? 'POST' : 'GET',
        headers: {
          cookie: `qor_sid=${sid}`,
          'x-requested-with': 'qor',
          'user-agent': 'Telvano Mac',
          accept: 'application/json',
          ...(body && { 'content-type': 'application/json' }),
        },
        body,
        timeoutMs,
        maxBytes: 4 * MiB,
      }),
    );
    const parsed = answer && parseJson(answer.body.toString());
    const date = Date.parse(String(answer?.headers.date ?? '')) || 0;
    return { status: answer?.status ?? 0, body: isRecord(parsed) ? parsed : {}, date };
  }

  /** Asks in that session. Nothing when it is no longer the one that was asked with. */
  async function askWithin(held: WebSession, ...request: [route: string, timeoutMs: number, body?: string]) {
    const [route, timeoutMs, body] = request;
    const answer = await ask(route, held.sid, timeoutMs, body);
    const now = session();
    if (now?.sid !== held.sid || now.showOnly) {
      if (!now?.showOnly) soon(lookAnew);
      return undefined;
    }
    if (answer.status !== 401) return answer;
    vetoed = now.mtime;
    suelta();
    return undefined;
  }

  function noteTime({ body, date }: Answer): boolean {
    const told = numberIn(body.now) ?? 0;
    const server = told > 0 ? told * 1_000 : date;
    if (server > 0) offset = server - clock.now();
    return told > 0;
  }

  async function readAll(held: WebSession): Promise<void> {
    if (base && base.sid !== held.sid) suelta();
    const known: Base = base ?? { sid: held.sid, accounts: [], readings: new Map(), spent: new Map() };
    const isListDue = clock.now() - listAskedAt >= (known.listAt === undefined ? FIRST_LIST_AGAIN : LIST_AGAIN);
    if (isListDue) {
      listAskedAt = clock.now();
      const answer = await askWithin(held, 'bootstrap', waits.webAccounts);
      if (!answer) return;
      if (answer.status === 200 && Array.isArray(answer.body.accounts)) {
        noteTime(answer);
        takeList(known, answer.body.accounts, ++arrivals);
        known.listAt = clock.now();
        base = known;
        ports.alCambiar();
      }
    }
    if (known.listAt === undefined) return;
    const answer = await askWithin(held, 'usage', waits.webUsage, '{}');
    if (!answer) return;
    if (answer.status === 200 && Array.isArray(answer.body.usage) && noteTime(answer)) {
      takeUsage(known, answer.body.usage, ++arrivals);
    }
    // Also without news: an account that was spent may have its quota back.
    base = known;
    ports.alCambiar();
  }

  async function tic(): Promise<void> {
    if (inFlight) return;
    const held = session();
    if (held?.showOnly) return;
    if (!isUsable(held)) return suelta();
    inFlight = true;
    lastTick = clock.now();
    await attemptAsync(() => readAll(held));
    inFlight = false;
  }

  function para(model: ModelId): WebUse | null | undefined {
    const held = session();
    if (!base) {
      if (started && !inFlight && clock.now() - lastTick > ASKED_LATELY && isUsable(held)) soon(() => void tic());
      return undefined;
    }
    if (!held || held.sid !== base.sid || held.mtime === vetoed) {
      soon(lookAnew);
      return undefined;
    }
    const provider = providerForModel(model || 'claude');
    if (!provider) return undefined;
    if (clock.now() - (base.listAt ?? 0) > LISTA_VIEJA_MS) return null;
    const now = Math.floor((clock.now() + offset) / 1_000);
    const isExcluded = (account: number) => attempt(() => ports.excluye(provider, model, account)) ?? false;
    return useOfHouse(base, { provider, model, now, isExcluded });
  }

  return {
    arranca() {
      if (started) return;
      started = true;
      void tic();
      clock.every(waits.webUsageLook, () => void tic());
    },
    para,
    etiqueta: (model) => LABELS[providerForModel(model || 'claude') as Provider] ?? '',
  };
}
