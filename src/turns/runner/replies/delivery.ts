// The last stage: the reply is shown and stored, and what it finishes is finished.
import { attempt } from '../../../base/answer.ts';
import { fmtWorked } from '../../../chat/meta-text.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { createLineSave } from '../../../outcome/line-save.ts';
import { hasFailed } from '../../../outcome/line-text.ts';
import { AUTO_CHAIN_MAX } from '../../../outcome/ports.ts';
import { MAX_REPAIR_ATTEMPTS } from '../../../outcome/repairs.ts';
import { avisoAccionesHechas, mayHaveActed } from '../../../outcome/terminal.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { RanTurn } from '../../records.ts';
import type { Ending, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { composer } from './composing.ts';
import { createDoneLine } from './done-line.ts';
import { isHonest, type JudgedReply, reportStored, scopesOf, warningOf, wasRefusedLast } from './reply.ts';
import { claimsReview, lastUserText } from './reply-text.ts';

const FALSE_REVIEW = 'claimed a GPT/Codex review that did NOT actually run this turn';
const NO_REVIEW = 'innegociable incumplido: la revisión cruzada obligatoria no se ejecutó';
/** How long after a reply its chat is shared: one whose panel works is left alone. */
const SHARE_SYNC_MS = 500;

/**
 * Tells the agent what it has done in a turn that ended without a word, of which the user will ask. It stands behind the
 * reply: with a note in front of that, the agent's session would not be gone on with.
 */
const noteOfActions = ({ actions }: RanTurn): ChatMessage => ({ ...avisoAccionesHechas(actions), _aviso: true });

export function createDelivery(ports: RunnerPorts, { outcome, repairs }: Parts) {
  const { api, clock, isShared, isWeb, onNextFrame } = ports;
  const compose = composer({ outcome });
  const addLines = createDoneLine(ports, { outcome });
  const saveReply = createLineSave(ports);

  /** The reply as a message, without keys that have no value: a proven save compares the stored text. */
  function messageOf(reply: JudgedReply, content: string): ChatMessage {
    const { webExecutionId, tokens, trabajadoMs, skills = [], actions } = reply.answer;
    const worked = fmtWorked(trabajadoMs);
    return {
      role: 'assistant',
      content,
      ts: clock.now(),
      ...(isWeb && webExecutionId && { _webExecutionId: webExecutionId }),
      ...(tokens && { tokens }),
      ...(worked && { worked }),
      ...(skills.length > 0 && { skillsUsed: [...new Set(skills)] }),
      ...(actions.length > 0 && { toolActions: actions }),
      ...(wasRefusedLast(reply) && { _refusedLast: true }),
    };
  }

  function markShown(reqId: string): void {
    const mark = (phase: Parameters<typeof api.latenciaMarca>[1]) =>
      void attempt(() => api.latenciaMarca(reqId, phase));
    // Only the first mark of a phase counts, and a reply without progress has none yet.
    mark('T7_primer_token');
    mark('T9_fin');
    onNextFrame(() => mark('T8_pintado'));
  }

  /** Warns the user of a reply that does not count. It shows one warning, the first. */
  function warn({ host, answer, text, verdict }: JudgedReply, message: ChatMessage): void {
    // That nothing was said stands in the message already.
    const isTold = verdict._emptyOnly && hasFailed(message.content);
    if (!verdict.ok && !verdict._countPending && !isTold) host.warn(message, warningOf(verdict));
    if (answer.gptRan === false && claimsReview(text)) host.warn(message, FALSE_REVIEW);
    if (answer.nnViolation) host.warn(message, NO_REVIEW);
  }

  /**
   * Ends the continuation of a reply. One that the provider cut may still be continued, as long as the application
   * may try.
   */
  function endContinuation({ host, verdict }: JudgedReply): void {
    const { panel } = host;
    const key = host.keys().repairs;
    const isLastTry = repairs.getRepairs(key) >= MAX_REPAIR_ATTEMPTS || (panel._autoChain ?? 0) >= AUTO_CHAIN_MAX;
    if (!verdict._trunc || isLastTry) host.setPendingContinuation(null);
    if (verdict._trunc) return;
    repairs.resetRepairs(key);
    panel._contDirs = null;
  }

  function closePlan(reply: JudgedReply): void {
    const { host, completion, isCredibleEnd } = reply;
    const plan = host.plan();
    const isDone = completion.complete && (isCredibleEnd || completion.plan) && isHonest(reply);
    if (isDone && PLAN_LARGO.enMarcha(plan)) host.setPlan(PLAN_LARGO.cierra(plan));
  }

  function lookOver({ host, chatKey, text }: JudgedReply, message: ChatMessage, asked: string): void {
    if (isShared(chatKey)) clock.after(SHARE_SYNC_MS, () => void attempt(() => ports.shareSyncNow?.()));
    // The rules of the user who shared it have been applied already.
    if (!host.panel._ownerRules) attempt(() => outcome.runNnCheck(host, message, text, asked));
    attempt(() =>
      outcome.runCritic(host, message, text, asked, [message.appSummary ?? [], message.appActions ?? []].flat()),
    );
  }

  return async function deliver(judged: JudgedReply): Promise<Ending> {
    const { host, answer, completion, verdict, actions, reqId } = judged;
    const reply = isHonest(judged) ? judged : { ...judged, summary: '' };
    const { content, isParked } = compose(reply);
    const message = messageOf(reply, content);
    host.panel._trabajadoMs = answer.trabajadoMs;
    host.history().push(message);
    host.draw(message);
    if (verdict._emptyOnly && mayHaveActed(answer)) host.history().push(noteOfActions(answer));
    markShown(reqId);
    if (!isHonest(reply) && !verdict._countPending) actions.splice(0, Infinity, ...actions.filter(hasFailed));
    warn(reply, message);
    endContinuation(reply);
    if (verdict._countPending) {
      outcome.pushPendingDelivery(host.history(), answer.text, scopesOf(host), message.ts ?? 0, completion);
    }

    // A card may be lost until it is done. Without any, one save takes the delivery with its line and the end of the
    // plan, which a restart would push on.
    const hasCards = completion.states.length > 0;
    if (!hasCards) closePlan(reply);
    const isPlain = !hasCards && !PLAN_LARGO.enMarcha(host.plan());
    const ownLine = isPlain ? addLines(reply, message, isParked) : undefined;
    if (!(await outcome.persistCompletionDelivery(completion, message, reply)) || !reply.owns()) return 'over';
    const isStored = isPlain && completion.deliveryMessageId !== undefined;
    reportStored(ports, reply, message);
    if (hasCards) closePlan(reply);
    if (!verdict._countPending) outcome.continuaTareaLarga(host, reply.hasReported);
    const asked = lastUserText(host.history());
    const line = isPlain ? ownLine : addLines(reply, message, isParked);
    if (!isStored) saveReply(host, { message, line, isParked });
    lookOver(reply, message, asked);
    host.saveLayout();
    return isStored ? 'stored' : 'closing';
  };
}
