// A wait is something that only the user can do. An offer of more work, or a request for approval, is none.

import { foldEmptyLines, type MaybeText, phrase, WORD_END } from '../base/prose.ts';
import { limpiaColaAbierta, withoutDirectives } from './marks.ts';
import { unquotedWords } from './own-words.ts';
import { outsideCode } from './visible.ts';

export interface WaitRequest {
  /** The card, or the task without cards, that the agent addressed. */
  id: string | null;
  reason: string;
}

const REASON_MAX = 1200;

// These two spare most sentences the full reading. Taking a quotation out of one can leave any words side by side.
const SHORTEST_WAIT = 'Verify your age'.length;
const MAY_WAIT = /verif|I can|no puedo|["“`]/i;

// The lookahead keeps an id from passing for the start of a reason that is too short without it.
const AWAIT_USER = /@@ZUV:await_user:(?:\[([A-Za-z0-9]+)\]:|(?!\[[A-Za-z0-9]+\]:))([^@\r\n]{8,800})@@/g;

const PERSONAL = '(?:your (?:age|identity)|tu (?:edad|identidad))';
const UNTIL_USER =
  '(?:until you (?:answer|provide|choose|sign in)|hasta que (?:respondas|proporciones|elijas|inicies sesi[oó]n))';
const CANNOT_GO_ON = '(?:cannot|can.t|unable to|no puedo|no se puede)\\s(?:continue|proceed|continuar|seguir)';

const DENIAL = /do not|don't|no longer|not required|no necesitas|no hace falta|already (?:verified|responding)/i;
const ASKS_TO_VERIFY = phrase(
  `^(?:please )?(?:verify your (?:age|identity)|verifica tu (?:edad|identidad))${WORD_END}`,
);
const INABILITY = /^(?:I cannot|I can't|No puedo)/i;
const BLOCKED_BY_USER = phrase(
  [
    `verif(?:y|ication|icar|icaci[oó]n).{0,90}${PERSONAL}`,
    `${PERSONAL}.{0,90}verif`,
    `${CANNOT_GO_ON}.{0,120}${UNTIL_USER}`,
  ].join('|'),
);

function isWait(sentence: string): boolean {
  const asks = ASKS_TO_VERIFY.test(sentence) || (INABILITY.test(sentence) && BLOCKED_BY_USER.test(sentence));
  return asks && !DENIAL.test(sentence);
}

/** What the reply asks of the user. Its prose counts only when it has no `await_user` directive. */
export function request(text: MaybeText): WaitRequest[] {
  const words = unquotedWords(text);
  const explicit = Array.from(words.matchAll(AWAIT_USER), ([, id, reason = '']) => ({
    id: id ?? null,
    reason: reason.trim(),
  }));
  if (explicit.length > 0) return explicit;
  const waits = words
    .split(/[.!?\n]+/)
    .map((sentence) => sentence.trim())
    .filter(isWait);
  return waits.length > 0 ? [{ id: null, reason: waits.join('. ').slice(-REASON_MAX) }] : [];
}

function withoutFinalMarks(text: string): string {
  return text.replace(/(?<![.!?\s])[.!?\s]+$/, '');
}

/** `delivery` for many texts of one reply, which reads the requests only once. */
export function deliveryWithout(requests: readonly WaitRequest[]): (text: MaybeText) => string {
  const reasons = new Set(requests.map(({ reason }) => withoutFinalMarks(reason)).filter(Boolean));

  function asksTheUser(sentence: string): boolean {
    if (reasons.size > 0 && reasons.has(withoutFinalMarks(sentence))) return true;
    return sentence.length >= SHORTEST_WAIT && MAY_WAIT.test(sentence) && request(sentence).length > 0;
  }

  function withoutWaits(stretch: string): string {
    const kept: string[] = [];
    for (const piece of withoutDirectives(stretch).split(/(?<=[.!?])(?=\s)|(?<=\n)/)) {
      if (!asksTheUser(piece.trim())) kept.push(piece);
      // A line that keeps its beginning keeps its end, or the next line, perhaps a fence, would be glued to it.
      else if (piece.endsWith('\n') && kept.at(-1)?.endsWith('\n') === false) kept.push('\n');
    }
    return foldEmptyLines(kept.join(''));
  }

  // Behind a fence that never closes a directive passes for code, and would be stored with what it carries.
  return (text) => limpiaColaAbierta(outsideCode(text, withoutWaits)).trim();
}

/** The reply as a deliverable: what is visible of it, without the sentences that wait on the user. */
export function delivery(text: MaybeText, requests: readonly WaitRequest[] = request(text)): string {
  return deliveryWithout(requests)(text);
}
