// The first stage of a finished reply: its directives are carried out, and what the chat will show of it is known.
import { CLOSED } from '../../../agents/directives.ts';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { chainDedupeDirectives, chainDirectives } from '../../../outcome/chain.ts';
import type { TurnCompletion } from '../../../outcome/completion.ts';
import { directiveNames } from '../../../outcome/directive-names.ts';
import { brokenOff, notCarriedOut, noteOutcome } from '../../../outcome/directives/outcomes.ts';
import { readsOn } from '../../../outcome/directives/read-agent.ts';
import { limpiaColaAbierta } from '../../../outcome/marks.ts';
import type { AskingAnswer } from '../../../outcome/pauses/index.ts';
import type { Directive, ReplyTurn } from '../../../outcome/reply-outcome.ts';
import type { ChatTurn } from '../../../outcome/turn.ts';
import { replaceOutsideCode, visible } from '../../../outcome/visible.ts';
import type { RanTurn } from '../../records.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import type { Reply } from './reply.ts';
import { hasRealContent, withQuestions } from './reply-text.ts';
import { isSignEnough, withSummary, wordsInstead } from './wordless.ts';

/** Tells of the directives that nobody took. `broken` are the names of those whose row has ended in a fault. */
function tellLeft(text: string, names: ReadonlySet<string>, broken: ReadonlySet<string>, turn: ReplyTurn): void {
  for (const name of names) turn.actions.push(broken.has(name) ? brokenOff(name) : notCarriedOut(name));
  for (const { kind, identity } of chainDirectives(text)) {
    noteOutcome(turn, identity, broken.has(kind) ? undefined : notCarriedOut(kind));
  }
}

/**
 * Carries out the directives of the reply, and answers the text that is left. Agent and user hear of whatever nobody
 * took. Nothing once the turn has lost its panel.
 */
async function carryOut(directives: readonly Directive[], text: string, turn: ReplyTurn): Promise<string | undefined> {
  const { directives: allowed } = turn.host;
  let rest = text;
  let names = directiveNames(rest);
  const broken = new Set<string>();
  for (const directive of directives) {
    const isGiven = (name: string) => names.has(name.toLowerCase()) && allowed?.includes(name) !== false;
    if (!directive.names.some(isGiven)) continue;
    const left = await attemptAsync(() => directive.run(rest, turn));
    if (!turn.owns()) return undefined;
    if (left === undefined) for (const name of directive.names) broken.add(name);
    rest = left ?? rest;
    names = directiveNames(rest);
  }
  tellLeft(rest, names, broken, turn);
  return rest;
}

/** Whether the reply ends its long plan without a summary, by calling the plan's card done, or the turn's only card. */
function endsItsPlan({ plan, states, doneIds }: TurnCompletion): boolean {
  const cardId = plan?.cardId ?? (states.length === 1 ? states[0]?.card.id : undefined);
  return Boolean(plan && cardId && doneIds.includes(cardId));
}

/** The directive whose words are in no chat: a reply that waits for the user would take a credential with it. */
const KEEPS = 'vault_set';

/** The text with only the directives that keep a credential, or with only the others. */
const withThose = (keeping: boolean, text: string) =>
  replaceOutsideCode(text, CLOSED, (written) => (directiveNames(written).has(KEEPS) === keeping ? written : ''));

export function createReading(
  { cardClaims, directives, nuevaClaveLinea }: RunnerPorts,
  { checkpoints, outcome, tasks }: Parts,
) {
  const openReply = (begun: ChatTurn, answer: RanTurn) => ({
    ...begun,
    answer,
    lineKey: nuevaClaveLinea(begun.host.keys().doneLine),
    outcomes: new Map(),
  });

  /**
   * Stores the credentials of a reply that asks the user something. Answers the reply without them, and with what became
   * of them. Nothing when the turn ended meanwhile.
   */
  async function keepCredentials(begun: ChatTurn, answer: RanTurn): Promise<AskingAnswer | undefined> {
    const rows = directives.filter(({ names }) => names.includes(KEEPS));
    if (rows.length === 0 || !directiveNames(answer.text).has(KEEPS)) return answer;
    const turn = openReply({ ...begun, actions: [] }, answer);
    const { actions, host, owns } = turn;
    // Should the turn end here, the user still reads what it asks.
    const text = withThose(true, withQuestions(answer.text));
    if (!(await checkpoints.preserveDirectiveIntent(turn, text, answer)) || !owns()) return undefined;
    const left = await carryOut(rows, chainDedupeDirectives(text, host.panel), turn);
    if (left === undefined || !owns()) return undefined;
    if (!(await checkpoints.settleDirectiveIntent(turn, actions, { ...answer, text })) || !owns()) return undefined;
    const appActions = [...actions, ...(host.panel._directiveRepeats ?? [])];
    return { ...answer, text: withThose(false, answer.text), appActions };
  }

  /** Reads a reply. Nothing when the turn ended meanwhile. */
  async function read(begun: ChatTurn, given: RanTurn): Promise<Reply | undefined> {
    const { host, actions, owns } = begun;
    // An agent that only closes its task, because it was asked to, has given its report before.
    const isReported = () => hasRealContent(outcome.completedTaskOutput('', host, given.text));
    const hasWords = hasRealContent(given.text) || isReported();
    const answer = hasWords ? given : { ...given, text: withSummary(given.text) };
    Object.assign(host.panel, { _cortesExternos: 0, _rechazos: 0 });
    const turn = openReply(begun, answer);
    if (!(await checkpoints.preserveDirectiveIntent(turn, answer.text, answer)) || !owns()) return undefined;

    attempt(() => cardClaims.kbReclamaHechas(turn));
    const claimed = outcome.completionForTurn(answer.text, host);
    tasks.liftStallOf(claimed.doneIds, host.history());
    const left = await carryOut(directives, chainDedupeDirectives(claimed.text, host.panel), turn);
    if (left === undefined || !owns()) return undefined;
    // Its save must not take a plan along that has moved already: a page that ends here reads the whole reply again.
    const appActions = [...new Set(actions)];
    if (!(await checkpoints.settleDirectiveIntent(turn, appActions, answer)) || !owns()) return undefined;

    // The directives may have changed the board.
    const completion = outcome.completionForTurn(answer.text, host);
    const progress = outcome.aplicaProgreso(left, turn, completion.report);
    const { text: told, summary } = outcome.applySummaryDirective(progress.text);
    // Behind a fence that never closes a directive passes for code, and would be stored with what it carries.
    const shown = limpiaColaAbierta(visible(told));
    const whole = completion.complete ? outcome.completedTaskOutput(shown, host, answer.text) : shown;
    const repeats = host.panel._directiveRepeats ?? [];
    const isAnswer = hasRealContent(whole) || isSignEnough(shown, turn);
    const instead = isAnswer ? undefined : wordsInstead(turn, completion, [...appActions, ...repeats]);
    // Its card shows them as well. Of work that goes on they are no part.
    const said = instead && completion.complete ? `${instead}\n${answer.text}` : answer.text;

    return {
      ...turn,
      answer: { ...answer, text: said },
      completion: { ...completion, doneText: said },
      text: isAnswer ? shown : [instead, instead && shown].filter(Boolean).join('\n'),
      saysNothing: !isAnswer && instead === undefined,
      readsOn: readsOn(turn),
      appActions,
      repeats,
      summary: completion.complete ? summary : '',
      hasReported: progress.hasMoved,
      isCredibleEnd: completion.complete && (summary !== '' || endsItsPlan(completion)),
    };
  }

  return { read, keepCredentials };
}
