// The way of one pass: gate, team, work, review, fix.
import { attemptAsync, messageOf } from '../../base/answer.ts';
import { FOLDER_GONE } from '../../turns/folder-gone.ts';
import type { TurnAnswer } from '../../turns/records.ts';
import { hasRealContent } from '../../turns/runner/replies/reply-text.ts';
import type { Loop } from '../records.ts';
import { agentPlanIn, objectionIn, reviewSummary, verdictIn } from './answers.ts';
import { type Agents, type Calls, Stopped } from './calls.ts';
import {
  type Cause,
  cutWhileMended,
  type Ending,
  ended,
  failed,
  gateFailed,
  interrupted,
  type Reviewed,
  rejected,
  shown,
  unjudged,
  unworked,
  watched,
} from './endings.ts';
import type { Kept } from './kept.ts';
import type { Outcome } from './outcome.ts';
import { fixRequest, planRequest, reviewRequest, teamOf, workRequest } from './texts.ts';

interface Pass {
  loop: Loop;
  calls: Calls;
  outcome: Outcome;
  kept: Kept;
}

const isAborted = (answer?: TurnAnswer) => answer?.ok === true && answer.aborted === true;
/** Whether nothing of what an answer's agent tried was done, whatever it says. */
const didNothing = (answer?: TurnAnswer) =>
  answer?.ok === true && answer.actions.length === 0 && Boolean(answer.notDone?.length);
const textIn = (answer?: TurnAnswer) => (answer?.ok ? answer.text : '');

function causeIn(...answers: (TurnAnswer | undefined)[]): Cause {
  const failures = answers.flatMap((answer) => (answer?.ok === false ? [answer] : []));
  return { error: failures.map(({ error }) => error).join('\n'), offline: failures.some(({ offline }) => offline) };
}

/** Has the loop's team chosen, once: what cannot be read counts as the smallest team, and is kept too. */
async function plan({ loop, calls, outcome }: Pass, { tryToAsk }: Agents): Promise<Ending | undefined> {
  const answer = await calls.still(tryToAsk({ content: planRequest(loop), tag: '_plan' }));
  if (isAborted(answer)) return interrupted('se cortó al planificar el equipo');
  loop.agentPlan = agentPlanIn(textIn(answer));
  await calls.still(outcome.saveLoopOutcome());
  return undefined;
}

async function work({ loop, calls, kept }: Pass, { haveDone }: Agents): Promise<Ending | undefined> {
  return unworked(loop, await calls.still(haveDone({ content: workRequest(loop, kept.pass) })));
}

async function review(pass: Pass, agents: Agents): Promise<Ending | Reviewed> {
  const { loop, calls, kept } = pass;
  const { work = '' } = kept.pass;
  const asked = Array.from({ length: teamOf(loop).reviewers }, (_, at) =>
    agents.tryToAsk({ content: reviewRequest(loop, at + 1, work), tag: `_rev${at}`, readOnly: true }),
  );
  const answers = await calls.still(Promise.all(asked));
  if (answers.some(isAborted)) return interrupted('se cortó durante la revisión');

  const texts = answers.map(textIn);
  const verdicts = texts.map(verdictIn);
  const summary = reviewSummary(verdicts);
  if (verdicts.includes('MAL')) {
    const rejections = texts.filter((_, at) => verdicts[at] === 'MAL').map(shown);
    kept.keep({ step: 'fix', rejections, review: summary });
    return fix(pass, agents);
  }
  if (verdicts.includes('BIEN')) return { text: `${work}\n\n(revisión: ${summary})`, summary, found: work };
  return unjudged(loop, summary, causeIn(...answers));
}

function whyUnmended(answer: TurnAnswer | undefined): string {
  if (answer?.ok) return answer.notDone?.length ? `quedó sin hacer ${answer.notDone.join(', ')}` : 'sin respuesta';
  return answer?.error || 'sin respuesta';
}

async function fix({ loop, calls, kept }: Pass, { haveDone }: Agents): Promise<Ending | Reviewed> {
  const { work = '', rejections = [], review: summary = '' } = kept.pass;
  const answer = await calls.still(attemptAsync(() => haveDone({ content: fixRequest(loop, kept.pass), tag: '_fix' })));
  const rejection = { summary, objections: rejections.map(objectionIn) };
  if (isAborted(answer)) return cutWhileMended({ ...rejection, unmended: 'El arreglo se cortó' });
  const fixed = textIn(answer);
  // In front, because only the beginning of a long text is kept.
  if (hasRealContent(fixed) && !didNothing(answer)) {
    return { text: `(revisión: ${summary} — corregido)\n\n${fixed}`, summary, found: fixed };
  }
  return rejected(
    loop,
    work,
    { ...rejection, unmended: `El arreglo no salió: ${whyUnmended(answer)}` },
    causeIn(answer),
  );
}

async function passThrough(pass: Pass, manual: boolean): Promise<Ending> {
  const { loop, calls, kept } = pass;
  if (loop.folder && !(await calls.hasFolder(loop.folder))) return failed(loop, FOLDER_GONE);
  if (!kept.takeUp(manual)) {
    const gate = loop.gate && !manual ? await calls.askGate() : undefined;
    if (gate?.unanswered) return gateFailed(loop, gate.error);
    if (gate && !gate.fired) return watched(loop, gate.error);
    if (!gate) kept.begin();
  }

  const agents = await calls.openAgents();
  const unplanned = loop.agentPlan ? undefined : await plan(pass, agents);
  const unfinished = unplanned ?? (kept.pass.step === 'work' ? await work(pass, agents) : undefined);
  if (unfinished) return unfinished;

  const reviewed = await (kept.pass.step === 'fix' ? fix : review)(pass, agents);
  return 'state' in reviewed ? reviewed : ended(loop, reviewed);
}

/**
 * Runs a pass through its phases. Nothing when the loop was stopped: its record then tells nothing of the pass.
 */
export async function runPhases(pass: Pass, manual: boolean): Promise<Ending | undefined> {
  try {
    return await passThrough(pass, manual);
  } catch (failure) {
    return failure instanceof Stopped ? undefined : failed(pass.loop, messageOf(failure));
  }
}
