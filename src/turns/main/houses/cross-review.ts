// A rule can demand that the agent has its work reviewed by the other house. The application only verifies that and
// orders one corrective pass: it never makes the review itself.
import { turnoCancelado } from '../../../agents/main/running-turns.ts';
import type { RunResult } from '../../../agents/records.ts';
import { attemptAsync } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import { langInstruction } from '../../language.ts';
import { sinFirmaContexto } from '../../reply-text.ts';
import { contentOf } from '../../transcript.ts';
import { hasActed, type Turn, type TurnOutcome, type TurnPrompt } from '../turn.ts';
import type { HousesPorts } from './ports.ts';
import { claudeRunOf, codexRunOf } from './runs.ts';

/**
 * The mandated reviews, by the CLI that ran the turn. `proof` is set by a command that really invoked the other one,
 * never by words.
 */
const REVIEWS = {
  claude: { skill: 'codex-review', cli: 'codex', proof: 'codexRan' },
  codex: { skill: 'claude-review', cli: 'claude', proof: 'claudeRan' },
} as const;

type ReviewedHouse = keyof typeof REVIEWS;

const REPLY_MAX = 40_000;

function passPrompt(house: ReviewedHouse, prompt: TurnPrompt, reply: string): string {
  const { skill, cli } = REVIEWS[house];
  return [
    langInstruction(prompt.lang) + prompt.identityNote,
    `[NON-NEGOTIABLE ENFORCEMENT: ${APP_NAME} verified that the mandated ${skill} skill did NOT run during your turn. ` +
      `That rule is absolute. Run the ${skill} skill NOW: actually invoke the \`${cli}\` CLI, read-only, on the work ` +
      "you just completed, following the skill's instructions. Weigh its findings, then reply ONLY with a short " +
      'review summary and the final verdict line. Do NOT redo the task.]',
    `TASK:\n"""${prompt.openTask.map(contentOf).join('\n\n')}"""`,
    `YOUR COMPLETED REPLY:\n"""${reply.slice(0, REPLY_MAX)}"""`,
  ].join('\n\n');
}

function runPass(
  ports: HousesPorts,
  house: ReviewedHouse,
  turn: Turn,
  prompt: TurnPrompt,
  reply: string,
): Promise<RunResult> {
  turn.onProgress({ tokens: 0, summary: `NN enforcement: running the mandated ${REVIEWS[house].skill}` });
  const pass = { prompt: passPrompt(house, prompt, reply), reqId: turn.reqId && `${turn.reqId}_nnfix` };
  if (house === 'claude') return ports.claudePrompt({ ...claudeRunOf(turn, prompt), ...pass });
  // An agent's system text, also for the manager.
  const sys = ports.setting.systemString(undefined, prompt.lang, prompt.instructions);
  return ports.codexExec({ ...codexRunOf(turn, prompt), ...pass, sys });
}

/**
 * Orders the mandated review if it is missing. The finished reply survives whatever happens to that pass, a stop
 * included: it is then marked as not reviewed.
 */
export async function nnEnforce(
  ports: HousesPorts,
  house: ReviewedHouse,
  turn: Turn,
  prompt: TurnPrompt,
  primary: TurnOutcome,
): Promise<TurnOutcome> {
  const { skill, proof } = REVIEWS[house];
  // The mandate is for tasks, not for questions.
  if (!prompt.mandatesCross || primary.aborted || !hasActed(primary) || primary[proof]) return primary;

  const pass = turnoCancelado(turn.reqId)
    ? undefined
    : await attemptAsync(() => runPass(ports, house, turn, prompt, primary.text));
  // The reply is no longer the one that the saved thread gave.
  if (turn.convId) ports.continuation.codexThreads.delete(turn.convId);

  // The entry looks for the signature at the very end, where it will no longer stand.
  const head = `${sinFirmaContexto(primary.text)}\n\n---\n\n`;
  const review = pass?.[proof] && !pass.error && pass.text?.trim();
  if (review) return { ...primary, text: `${head}**${skill} (NN-enforced)**\n\n${review}`, gptRan: true };
  const banner = `⚠ **NON-NEGOTIABLE VIOLATION** -- the mandated ${skill} review did not run, even after an enforcement round.`;
  return { ...primary, text: head + banner, nnViolation: true };
}
