// One request, from its arrival to its answer.
import { basename, join } from 'node:path';
import { anotaDiagSesion } from '../../../accounts/main/session-log.ts';
import { sesionSuscripcion } from '../../../accounts/main/turn-scope.ts';
import { providerForModel } from '../../../accounts/providers.ts';
import type { Provider } from '../../../accounts/records.ts';
import { withEarlierWork } from '../../../agents/main/continuation/index.ts';
import { MARCA_REINICIO, repeatsCutTurn } from '../../../agents/main/continuation/notes.ts';
import { abortReasons, activeReqs } from '../../../agents/main/running-turns.ts';
import { mayGoOnAfter } from '../../../agents/main/slots/slot-wait.ts';
import { raizDe } from '../../../agents/request-ids.ts';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { recordOf } from '../../../base/json.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { avisoAccionesHechas } from '../../../outcome/terminal.ts';
import type { FailedTurn, ProgressEvent, RanTurn, TurnAnswer } from '../../records.ts';
import { failureOf, RETIRED_MODEL, stopped, type Turn } from '../turn.ts';
import { failedAnswer, ranAnswer } from './answers.ts';
import type { LeftTurns } from './left-turns.ts';
import type { LiveRequest, LiveRequests } from './live-requests.ts';
import type { EntryPorts } from './ports.ts';
import { isBackground, isOfPass, turnFrom, worksForPass } from './request.ts';

const PURGED_WORKSPACE = 'Ese espacio de trabajo se eliminó (o no se pudo comprobar): este chat no se ejecuta.';
const SIGNED_OUT = 'Not logged in.';
const GOES_ON = `\n\n${MARCA_REINICIO} Sigue donde se quedó, sin repetir lo que ya está hecho.]`;

export interface Engine {
  live: LiveRequests;
  left: LeftTurns;
  isQuitting(): boolean;
}

const refusal = (error: string): FailedTurn => ({ ok: false, error, needsUser: true });

function withDone(turn: Turn, actions: string[]): Turn {
  const { content } = avisoAccionesHechas(actions);
  return { ...turn, ctx: turn.ctx ? `${turn.ctx}\n\n${content}` : content };
}

export function createSend(context: MainContext, ports: EntryPorts, { live, left, isQuitting }: Engine) {
  const stamp: EntryPorts['latency']['marca'] = (...mark) => attempt(() => ports.latency.marca(...mark));

  function noteArrival({ reqId, convId, model, messages }: Turn, t0: unknown): void {
    if (reqId && convId) attempt(() => ports.mac.macRecuerda(reqId, convId));
    if (typeof t0 === 'number' && t0 > 0) stamp(reqId, 'T0_enter', { t0 }, t0);
    stamp(reqId, 'T1_backend', { modelo: model ?? '', mensajes: messages.length });
  }

  /** Tells the agent what an earlier turn had done that had to end for this one. The page knows nothing of it. */
  async function knowingEarlier(turn: Turn): Promise<Turn> {
    const ending = left.endEarlier(turn);
    if (!ending || !(await mayGoOnAfter(turn.reqId, ending))) return turn;
    // A pass has what earlier ones had done among its own.
    return isOfPass(turn) ? turn : withDone(turn, await ending);
  }

  /**
   * Tells the agent what its own turn had done before a restart cut it. A web server or a loop may repeat such a turn
   * without a word of that.
   */
  function knowingItself(turn: Turn): Turn {
    const isPass = worksForPass(turn);
    if (!(isPass || context.modes.ZUV_ENGINE_RELAY) || repeatsCutTurn(turn.ctxTail)) return turn;
    const done = left.doneBefore(turn.reqId);
    const knowing = done.length > 0 ? withDone(turn, done) : turn;
    return isPass && left.isRepeated(turn.reqId) ? { ...knowing, ctxTail: (turn.ctxTail ?? '') + GOES_ON } : knowing;
  }

  /** Tells the agent what was done before, and hands the turn to its attempts. */
  async function runBody(begun: Turn): Promise<RanTurn> {
    const turn = knowingItself(await knowingEarlier(begun));
    const { reqId, ctxTail, model = '' } = turn;
    if (await attemptAsync(() => ports.continuation.reanudaTrasReinicio(reqId, ctxTail, model))) {
      anotaDiagSesion(context, { casa: 'claude', reanudaReinicio: true });
    }
    const outcome = isQuitting()
      ? withEarlierWork(ports.continuation, reqId, stopped({}))
      : await ports.cuerpoDelTurno(turn);
    stamp(reqId, 'T9_backend_fin', { tokens: outcome.tokens });
    const { projectDir } = ports.setting.project;
    return ranAnswer(outcome, {
      trabajadoMs: ports.reloj.trabajo(reqId),
      folder: projectDir ? basename(projectDir) : null,
      stopReason: reqId && !isQuitting() ? (abortReasons.get(reqId) ?? abortReasons.get(raizDe(reqId))) : undefined,
    });
  }

  function runInScope(turn: Turn, provider: Provider): Promise<RanTurn> {
    turn.onProgress({ label: 'Thinking…', tokens: 0 });
    stamp(turn.reqId, 'T2_ctx_ini');
    return ports.leases.inTurn(provider, turn.reqId, () =>
      runBody(turn).finally(() => {
        const scope = sesionSuscripcion();
        if (scope) attempt(() => ports.forgetGrokProvider(join(scope.dir, 'grok')));
      }),
    );
  }

  /** Forgets a request that has ended. What another live one still uses stays until that one ends. */
  function forget({ reqId, endsWithPage }: LiveRequest): void {
    if (!live.hasTurn(reqId)) {
      attempt(() => ports.slots.releaseEarlyEntry(reqId));
      attempt(() => ports.reloj.olvida(reqId));
    }
    // A turn that a quit cut is sent again after the restart, and then goes on from these records.
    if (!activeReqs.has(reqId) && !isQuitting()) attempt(() => ports.continuation.forgetRequest(reqId));
    // No later request has its id.
    if (endsWithPage) attempt(() => ports.continuation.forgetSession(reqId));
  }

  /** Whether an engine finds a session: it has no page that looks for one at its boot. */
  const takesOverSession = async () => context.modes.ZUV_ENGINE_RELAY && ports.signIn.hasSession();

  /** Runs the turn if it may run, and answers whatever comes of it. */
  async function answer(turn: Turn, t0: unknown): Promise<TurnAnswer> {
    const { reqId, cwd } = turn;
    const endsWithPage = isOfPass(turn) && !worksForPass(turn);
    const listed = reqId ? { reqId, cwd, priority: !isBackground(turn), endsWithPage } : undefined;
    let opened = false;
    noteArrival(turn, t0);
    if (listed) live.enter(listed);
    try {
      if (cwd && (attempt(() => ports.wsPurgadaContiene(cwd)) ?? true)) return refusal(PURGED_WORKSPACE);
      const provider = providerForModel(turn.model);
      if (!provider) return refusal(RETIRED_MODEL);
      const isSignedIn = ports.signIn.isLoggedIn() || ports.settings.activeKey() || (await takesOverSession());
      if (!isSignedIn) return refusal(SIGNED_OUT);
      opened = true;
      return await runInScope(turn, provider);
    } catch (thrown) {
      const failed = failedAnswer(withEarlierWork(ports.continuation, reqId, failureOf(thrown)));
      // Its sentence sends the user to the menu, which still offers to sign out.
      if (failed.authRequired) void attemptAsync(ports.signIn.refreshAuthInfo);
      return failed;
    } finally {
      if (listed) live.leave(listed);
      if (listed && opened) forget(listed);
    }
  }

  function tell(event: ProgressEvent): void {
    left.hear(event.reqId, event);
    if (!event.quoted) context.sendToPage('chat:progress', event);
  }

  /** Answers a request. Never rejects. */
  return function send(payload: unknown): Promise<TurnAnswer> {
    const request = recordOf(payload);
    const turn = turnFrom(request, tell);
    return left.keep(turn, () => answer(turn, request.t0));
  };
}
