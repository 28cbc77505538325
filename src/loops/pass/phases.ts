// The way of one pass: gate, team, work, review, fix.
import { messageOf } from '../../base/answer.ts';
import { FOLDER_GONE } from '../../turns/folder-gone.ts';
import type { TurnAnswer } from '../../turns/records.ts';
import { hasRealContent } from '../../turns/runner/replies/reply-text.ts';
import type { Loop } from '../records.ts';
import { agentPlanIn, objectionIn, reviewSummary, verdictIn } from './answers.ts';
import { type Agents, type Calls, Stopped } from './calls.ts';
import {
  cutWhileMended,
  type Ending,
  ended,
  failed,
  interrupted,
  type Reviewed,
  rejected,
  unjudged,
  watched,
} from './endings.ts';
import type { Outcome } from './outcome.ts';
import { fixRequest, planRequest, reviewRequest, teamOf, workRequest } from './texts.ts';

interface Pass {
  loop: Loop;
  calls: Calls;
  outcome: Outcome;
}

const isAborted = (answer?: TurnAnswer) => answer?.ok === true && answer.aborted === true;
/** Whether nothing of what an answer's agent tried was done, whatever it says. */
const didNothing = (answer?: TurnAnswer) =>
  answer?.ok === true && answer.actions.length === 0 && Boolean(answer.notDone?.length);
const textIn = (answer?: TurnAnswer) => (answer?.ok ? answer.text : '');

/** Has the loop's team chosen, once: what cannot be read counts as the smallest team, and is kept too. */
async function plan({ loop, calls, outcome }: Pass, { tryToAsk }: Agents): Promise<Ending | undefined> {
  const answer = await calls.still(tryToAsk({ content: planRequest(loop), tag: '_plan' }));
  if (isAborted(answer)) return interrupted('se cortó al planificar el equipo');
  loop.agentPlan = agentPlanIn(textIn(answer));
  await calls.still(outcome.saveLoopOutcome());
  return undefined;
}

async function review(pass: Pass, agents: Agents, work: string): Promise<Ending | Reviewed> {
  const { loop, calls } = pass;
  const asked = Array.from({ length: teamOf(loop).reviewers }, (_, at) =>
    agents.tryToAsk({ content: reviewRequest(loop, at + 1, work), tag: `_rev${at}`, readOnly: true }),
  );
  const answers = await calls.still(Promise.all(asked));
  if (answers.some(isAborted)) return interrupted('se cortó durante la revisión');

  const texts = answers.map(textIn);
  const verdicts = texts.map(verdictIn);
  const summary = reviewSummary(verdicts);
  if (verdicts.includes('MAL')) {
    const rejections = texts.filter((_, at) => verdicts[at] === 'MAL');
    return fix(pass, agents, { work, summary, rejections });
  }
  return verdicts.includes('BIEN') ? { text: `${work}\n\n(revisión: ${summary})`, summary } : unjudged(loop, summary);
}

function whyUnmended(answer: TurnAnswer | undefined): string {
  if (answer?.ok) return answer.notDone?.length ? `quedó sin hacer ${answer.notDone.join(', ')}` : 'sin respuesta';
  return answer?.error || 'sin respuesta';
}

async function fix(
  { loop, calls }: Pass,
  { tryToAsk }: Agents,
  { work, summary, rejections }: { work: string; summary: string; rejections: string[] },
): Promise<Ending | Reviewed> {
  const answer = await calls.still(tryToAsk({ content: fixRequest(loop, rejections), tag: '_fix' }));
  const rejection = { summary, objections: rejections.map(objectionIn) };
  if (isAborted(answer)) return cutWhileMended({ ...rejection, unmended: 'El arreglo se cortó' });
  const fixed = textIn(answer);
  // In front, because only the beginning of a long text is kept.
  if (hasRealContent(fixed) && !didNothing(answer)) {
    return { text: `(revisión: ${summary} — corregido)\n\n${fixed}`, summary };
  }
  return rejected(loop, work, { ...rejection, unmended: `El arreglo no salió: ${whyUnmended(answer)}` });
}

async function passThrough(pass: Pass, manual: boolean): Promise<Ending> {
  const { loop, calls } = pass;
  const hasGate = Boolean(loop.gate) && !manual;
  if (loop.folder && !(await calls.hasFolder(loop.folder))) {
    // A gate that cannot run has not fired, which is no failure of the pass.
    return hasGate ? watched(FOLDER_GONE) : failed(loop, FOLDER_GONE);
  }
  const gate = hasGate ? await calls.askGate() : undefined;
  if (gate && !gate.fired) return watched(gate.error);

  const agents = await calls.openAgents();
  const unplanned = loop.agentPlan ? undefined : await plan(pass, agents);
  if (unplanned) return unplanned;

  const answer = await calls.still(agents.ask({ content: workRequest(loop, gate?.output) }));
  const work = textIn(answer);
  const isReviewed = !isAborted(answer) && hasRealContent(work);
  const reviewed = isReviewed ? await review(pass, agents, work) : { text: work };
  return 'state' in reviewed ? reviewed : ended(loop, answer, reviewed);
}

/**
 * Runs a pass through its phases. Nothing when the loop was stopped: what the pass has learned is then written nowhere.
 */
export async function runPhases(pass: Pass, manual: boolean): Promise<Ending | undefined> {
  try {
    return await passThrough(pass, manual);
  } catch (failure) {
    return failure instanceof Stopped ? undefined : failed(pass.loop, messageOf(failure));
  }
}
