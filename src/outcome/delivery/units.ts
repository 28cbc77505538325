// The hidden messages that keep what was delivered of a task before it is complete.
import { attempt } from '../../base/answer.ts';
import { findText } from '../../base/find.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { contiene, harnessRedriven } from '../assembly.ts';
import type { TurnCompletion } from '../completion.ts';
import { type DeliveryProtocol, deliveryMessages, deliveryProtocol } from '../delivery-blocks.ts';
import { reportsIn } from '../progress-reports.ts';
import { cubre, type Scopes, sameScopes } from '../scopes.ts';
import { request } from '../user-waits.ts';

/** A text this long that the chat already shows is never worth showing again. A short one may be meant. */
const VOLCADO_MIN = 400;

type History = readonly ChatMessage[];

/** What the reply delivers of each scope. */
export const deliveryIn = (raw: string, scopes: Scopes): DeliveryProtocol =>
  deliveryProtocol(raw, scopes, request(raw));

const isLive = ({ role, _deliveryChunk, _deliverySuperseded, _deliveryPause }: ChatMessage) =>
  role === 'assistant' && Boolean(_deliveryChunk) && !_deliverySuperseded && !_deliveryPause;

const includes = (outer: ChatMessage, inner: ChatMessage) => contiene(outer._deliveryChunk, inner._deliveryChunk);

/**
 * Whether the unit belongs to work that has advanced. Of one that names nothing, nobody can tell, so it counts as such.
 */
function hasAdvanced({ _deliveryScopes = [] }: ChatMessage, advanced: ReadonlySet<string>): boolean {
  const names = _deliveryScopes.map(({ cardId, owner }) => cardId || owner).filter(Boolean);
  return names.length === 0 || names.some((name) => advanced.has(name));
}

/** Which units the scope is better off without, now that the application has asked for it again. */
function replacedBy(unit: ChatMessage, siblings: History, isRepeat: boolean): History {
  const wholeAnswers = siblings.filter(({ _deliveryReported }) => !_deliveryReported);
  if (!isRepeat) return unit._deliveryReported ? [] : wholeAnswers;
  if (siblings.some((sibling) => includes(sibling, unit))) return [unit];
  const lastPart = siblings.findLast(({ _deliveryReported }) => _deliveryReported);
  const retoldPart = lastPart && includes(unit, lastPart) ? [lastPart] : [];
  return [...(unit._deliveryReported ? retoldPart : wholeAnswers), ...siblings.filter(({ _reiterada }) => _reiterada)];
}

function addAgain(unit: ChatMessage, history: History, advanced: ReadonlySet<string>, ts: number): void {
  const siblings = history.filter((known) => isLive(known) && sameScopes(known._deliveryScopes, unit._deliveryScopes));
  const isRepeat = siblings.length > 0 && !hasAdvanced(unit, advanced);
  const replaced = replacedBy(unit, siblings, isRepeat);
  for (const old of replaced) Object.assign(old, { _deliverySuperseded: true, _supersededAt: ts });
  if (isRepeat && !replaced.includes(unit)) unit._reiterada = true;
}

export function pushPendingDelivery(
  history: ChatMessage[],
  raw: string,
  scopes: Scopes,
  ts: number,
  { _advancedScopes = new Set() }: TurnCompletion,
): void {
  const isReported = reportsIn(raw);
  const units = deliveryMessages(raw, scopes, ts, request(raw));
  for (const unit of units) unit._deliveryReported = isReported(unit._deliveryScopes);
  // Whatever the user has asked for stays.
  if (harnessRedriven(history)) for (const unit of units) addAgain(unit, history, _advancedScopes, ts);
  history.push(...units);
}

/**
 * Ends the units of these tasks: from now on the chat shows them whole. Should the user ask for more of them, only what
 * is new is delivered. Answers how to take it back.
 */
export function closeUnits(history: History, tasks: History, ts: number): () => void {
  const owners = tasks.map(({ _taskExecution }) => _taskExecution);
  // An old unit without scopes may belong to any task.
  const isOfTasks = (scopes: Scopes = []) => scopes.length > 0 && scopes.every(({ owner }) => owners.includes(owner));
  const closed = history.filter(
    ({ _deliveryChunk, _deliverySuperseded, _deliveryScopes }) =>
      _deliveryChunk && !_deliverySuperseded && isOfTasks(_deliveryScopes),
  );
  for (const unit of closed) Object.assign(unit, { _deliverySuperseded: true, _supersededAt: ts });
  return function reopen() {
    for (const unit of closed) {
      delete unit._deliverySuperseded;
      delete unit._supersededAt;
    }
  };
}

export const hayEntregaGuardada = (history: History, scopes: Scopes): boolean =>
  attempt(() => history.some((message) => isLive(message) && cubre(scopes, message._deliveryScopes))) ?? false;

export function entregaYaContiene(history: History, scopes: Scopes, text: string): boolean {
  const own = text.trim();
  if (!own) return true;
  const isLong = own.length >= VOLCADO_MIN;
  const firstLine = own.split('\n', 1).join('').trimEnd();
  // The comparison rewrites a text, which takes too long for every message of a long chat.
  const hasOwn = (text: string | undefined) =>
    typeof text === 'string' && findText(text, firstLine) >= 0 && contiene(text, own);
  function saysOwn(message: ChatMessage): boolean {
    if (message.role !== 'assistant' || message._shared) return false;
    if (isLive(message) && cubre(scopes, message._deliveryScopes) && hasOwn(message._deliveryChunk)) return true;
    return isLong && !message._hidden && !message._system && hasOwn(message.content);
  }
  return attempt(() => history.some(saysOwn)) ?? false;
}
