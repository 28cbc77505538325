// When the user orders work from both houses, both really run: no model is trusted to speak for the other.
import type { SignIn } from '../../../accounts/main/sign-in/index.ts';
import type { Continuation } from '../../../agents/main/continuation/index.ts';
import { sinFirmaContexto } from '../../reply-text.ts';
import { newestUserText } from '../../transcript.ts';
import { isOnClaude, wantsBoth, wantsDebate } from '../../two-models/decision.ts';
import type { Setting } from '../setting.ts';
import { type CliRoad, hasActed, type Turn, type TurnOutcome } from '../turn.ts';
import { type Calls, createCalls, isUsable } from './calls.ts';
import { COMPARE_NOTE, openingNote, type Pair, replyNote, synthesisNote } from './notes.ts';
import { claudeSide, gptSide, type Round, type Side, type SidePorts } from './sides.ts';

export interface TwoModelsPorts extends SidePorts {
  setting: Pick<Setting, 'systemString' | 'carpetaDeTrabajo'>;
  signIn: Pick<SignIn, 'codexAuthInfo'>;
  continuation: Pick<Continuation, 'resumeEntry'>;
}

export interface TwoModels {
  /** The newest message of the user wants both houses, and this turn can have them. */
  applies(turn: Turn): boolean;
  /**
   * Runs a compare or a debate. A side's failure is a text; it rejects only when the system cut it before any answer,
   * or when there is no folder to work in.
   */
  run: CliRoad;
}

interface Meeting {
  claude: Side;
  gpt: Side;
  /** The one that speaks to the user. */
  primary: Side;
  calls: Calls;
}

const INVOLVED_LABEL = 'Redezod implicados';
const NO_CONCLUSION = '⚠ Los dos modelos debatieron pero ninguno dejó una conclusión legible. Reenvía la tarea.';

function askBoth({ claude, gpt, calls }: Meeting, round: Round, notes: Pair): Promise<Pair> {
  return Promise.all([calls.ask(claude, round, notes[0]), calls.ask(gpt, round, notes[1])]);
}

async function compare(meeting: Meeting): Promise<TurnOutcome> {
  const { claude, gpt, primary, calls } = meeting;
  const [ofClaude, ofGpt] = await askBoth(meeting, 'first', [COMPARE_NOTE, COMPARE_NOTE]);
  if (calls.isStopped()) return calls.stopped();

  const lead = [primary, claude, gpt].find(calls.hasOutput) ?? primary;
  const names = calls.involved().join(' + ');
  // With the line after it, a signature would no longer close the reply, and would stay.
  const text = sinFirmaContexto(lead === claude ? ofClaude : ofGpt);
  return calls.answered(text + (names && `\n\n_${INVOLVED_LABEL}: ${names}_`));
}

async function debate(meeting: Meeting): Promise<TurnOutcome> {
  const { claude, gpt, primary, calls } = meeting;
  const openings = await askBoth(meeting, 'first', [openingNote(gpt.house), openingNote(claude.house)]);
  if (calls.isStopped()) return calls.stopped();

  const notes: Pair = [replyNote(gpt.house, openings[1]), replyNote(claude.house, openings[0])];
  const replies = await askBoth(meeting, 'second', notes);
  if (calls.isStopped()) return calls.stopped();

  const conclusion = await calls.synthesise(primary, synthesisNote(openings, replies));
  if (calls.isStopped()) return calls.stopped();

  const [own, other] = primary === claude ? ([0, 1] as const) : ([1, 0] as const);
  const texts = [conclusion, replies[own], openings[own], replies[other], openings[other]];
  return calls.answered(texts.find(isUsable) ?? NO_CONCLUSION);
}

export function createTwoModels(ports: TwoModelsPorts): TwoModels {
  return {
    applies({ messages, model, modelPinned, readOnly }) {
      // Both sides run with all tools, which would take a review out of its sandbox.
      if (modelPinned || readOnly) return false;
      return wantsBoth(newestUserText(messages), model) && ports.signIn.codexAuthInfo().loggedIn;
    },

    async run(turn, prompt) {
      const resumed = !!ports.continuation.resumeEntry(turn.reqId);
      const claude = claudeSide(ports, turn, prompt, resumed);
      const gpt = gptSide(ports, turn, prompt);
      const calls = createCalls(turn, [claude, gpt], resumed);
      const meeting = { claude, gpt, primary: isOnClaude(turn.model) ? claude : gpt, calls };
      const isDebate = wantsDebate(newestUserText(turn.messages));
      const label = isDebate ? 'Claude + ChatGPT debating…' : 'Asking Claude + ChatGPT…';
      turn.onProgress({ label, tokens: 0, models: [claude.name, gpt.name] });
      const outcome = await (isDebate ? debate(meeting) : compare(meeting));
      // Two errors in place of an answer may come from a folder that is gone, and then the turn has failed.
      const isEmpty = calls.involved().length === 0 && !outcome.aborted && !hasActed(outcome);
      if (isEmpty) ports.setting.carpetaDeTrabajo(turn.cwd, turn.mode);
      return outcome;
    },
  };
}
