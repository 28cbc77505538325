// While a chat's long plan is open, its agent is sent on to the next piece, until the plan is done or stands still.
import { renew } from '../../conversations/live/fresh.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { lastIsUnanswered } from '../../conversations/unanswered.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import type { LongPlan } from '../../plans/records.ts';
import type { OutcomeParts, OutcomePorts } from '../ports.ts';
import type { Lines } from '../reply-outcome.ts';

function standsStill({ sinAvance, titulo, hechos, total }: LongPlan): string {
  const position = total > 0 ? `${hechos}/${total}` : hechos;
  return `⚠ Llevo ${sinAvance} intentos sin avanzar en «${titulo}» (${position}). Dime cómo seguir y retomo.`;
}

export function createLongTask(ports: OutcomePorts, parts: OutcomeParts): Lines['continuaTareaLarga'] {
  const { board, clock, repaintOverview } = ports;

  /** The plan, if its agent may go on with it by itself. */
  function livePlan(host: ChatHost): LongPlan | undefined {
    const plan = host.plan();
    if (!PLAN_LARGO.enMarcha(plan)) return undefined;
    const card = plan.cardId ? board.cards().find(({ id }) => id === plan.cardId) : undefined;
    // The user has deleted its card, or given it to another agent.
    const isLost = card ? card.agentConvId && !host.isAgentOf(card) : plan.cardId && board.isLoaded();
    if (isLost) {
      host.setPlan(PLAN_LARGO.cierra(plan));
      void host.save();
      repaintOverview();
      return undefined;
    }
    return card?.waitingForUser || !parts.stops.autoTurnAllowed(host, { counts: false }) ? undefined : plan;
  }

  /** Gives a long task up, in one save, so that a restart finds either all of it or none. */
  function giveUp(host: ChatHost, plan: LongPlan): void {
    host.setPlan({ ...PLAN_LARGO.cierra(plan), avisado: true });
    if (!plan.avisado) {
      const notice: ChatMessage = { role: 'assistant', content: standsStill(plan), ts: clock.now() };
      host.history().push(notice);
      host.draw(notice);
    }
    void host.save();
    repaintOverview();
  }

  function pushLater(host: ChatHost, plan: LongPlan): void {
    renew(host.panel, { _planTimer: clock.after(PLAN_LARGO.esperaMs(plan), () => push(host)) });
  }

  function push(host: ChatHost): void {
    const { panel } = host;
    panel._planTimer = null;
    if (!host.isCurrent()) return;
    const plan = livePlan(host);
    // A turn that runs, or a task that still has to resume, comes back here at its end.
    if (!plan || panel.busy || panel._queueCommitting || lastIsUnanswered(host.history())) return;
    if (panel._finalizing) {
      pushLater(host, plan);
      return;
    }
    // Stored like any task: when a limit, a cut or a restart stops this turn, that is how it is found again.
    const content = PLAN_LARGO.empujon(plan, true);
    host.history().push({ role: 'user', content, ts: clock.now(), _hidden: true });
    panel._autoChain = 0;
    parts.repairs.resetRepairs(host.keys().repairs);
    parts.runs.start(host, { automatic: true });
  }

  return function continuaTareaLarga(host, hasReported) {
    const before = livePlan(host);
    if (!before) return;
    // Else a model that never reports would be pushed for ever.
    const plan = hasReported ? before : PLAN_LARGO.sinNoticias(before);
    if (!PLAN_LARGO.sigue(plan)) {
      giveUp(host, plan);
      return;
    }
    if (plan !== before) {
      host.setPlan(plan);
      void host.save();
    }
    pushLater(host, plan);
  };
}
