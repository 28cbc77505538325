// How each of the two houses is run for one turn.
import type { Models } from '../../../accounts/main/models/index.ts';
import { providerForModel } from '../../../accounts/providers.ts';
import { isClaudeModel } from '../../../agents/main/claude/cli-args.ts';
import type { ClaudeDriver } from '../../../agents/main/claude/index.ts';
import type { CodexDriver } from '../../../agents/main/codex/index.ts';
import { killRunsOf } from '../../../agents/main/running-turns.ts';
import type { RunProgress, RunResult } from '../../../agents/records.ts';
import { claudeDisplayName } from '../../two-models/names.ts';
import { modelNote } from '../prompt/notes.ts';
import type { Setting } from '../setting.ts';
import type { Turn, TurnPrompt } from '../turn.ts';

export interface SidePorts extends Pick<ClaudeDriver, 'claudePrompt'>, Pick<CodexDriver, 'codexExec'> {
  models: Pick<Models, 'selection' | 'mejorOpusDeLaApp' | 'codexConfigModelId' | 'gptModelName'>;
  setting: Pick<Setting, 'systemString'>;
}

export type Round = 'first' | 'second' | 'synthesis';

export type TwoHouses = 'Claude' | 'ChatGPT';

export interface Side {
  house: TwoHouses;
  /**
   * The name of its model. Read once, so that a change of the configuration cannot swap it in the middle of the turn.
   */
  name: string;
  /** Only one of the two acts and answers the user. The other can but read. */
  acts: boolean;
  run(round: Round, note: string): Promise<RunResult>;
  /** Ends a reader's run, wherever that stands. It then counts as stopped. */
  end(): void;
}

/**
 * Tells what the acting side does, and of the other only that it lives, or waits: what that one reads has no say. The turn
 * tells by itself who is at work.
 */
const signsTo =
  ({ onProgress }: Turn, acts: boolean) =>
  ({ models: _models, ...news }: RunProgress) =>
    onProgress(acts ? news : { tokens: 0, ...(news.waits !== undefined && { waits: news.waits }) });

/** The prompt with a note, and without the warning of a mandated review, which is not enforced here. */
function promptWith(prompt: TurnPrompt, name: string, note: string): string {
  const { convo, langNote, noteA, noteB, noteC, tailT, shownName } = prompt;
  return convo + langNote + noteA.replace(modelNote(shownName), () => modelNote(name)) + noteB + noteC + note + tailT;
}

function claudeSide(ports: SidePorts, turn: Turn, prompt: TurnPrompt, acts: boolean, resumed: boolean): Side {
  const { selectedClaudeModelMain, selectedModelMain } = ports.models.selection;
  const cmodel =
    [turn.model, selectedClaudeModelMain, selectedModelMain].find(isClaudeModel) ?? ports.models.mejorOpusDeLaApp();
  const name = claudeDisplayName(cmodel);
  // A cut turn goes on in the session that has its own id: that must be the one which acted. There the driver sends its own
  // note for any prompt, and ChatGPT's opening would be lost.
  const suffixes = { first: acts ? '' : '_c', second: acts && !resumed ? '' : '_c', synthesis: '_fin' };
  return {
    house: 'Claude',
    name,
    acts,
    run: (round, note) =>
      ports.claudePrompt({
        prompt: promptWith(prompt, name, note),
        cwd: prompt.folder,
        reqId: turn.reqId && turn.reqId + suffixes[round],
        mode: turn.mode,
        model: cmodel,
        langOv: prompt.lang,
        noTools: round === 'synthesis' || (acts ? false : 'read'),
        noMcp: round === 'synthesis' || !acts,
        carpetaDocs: prompt.carpetaDocs,
        onProgress: signsTo(turn, acts),
      }),
    end: () => killRunsOf(`${turn.reqId}_c`),
  };
}

function gptSide(ports: SidePorts, turn: Turn, prompt: TurnPrompt, acts: boolean): Side {
  const { model, mode, reqId } = turn;
  const namesCodexModel = !!model && model !== 'chatgpt' && providerForModel(model) === 'codex';
  const gmodel = namesCodexModel ? model : ports.models.codexConfigModelId();
  const name = ports.models.gptModelName();
  const sys = ports.setting.systemString(mode, prompt.lang, prompt.instructions);
  return {
    house: 'ChatGPT',
    name,
    acts,
    run: (round, note) =>
      ports.codexExec({
        prompt: promptWith(prompt, name, note),
        dir: prompt.folder,
        reqId: reqId && reqId + (round === 'synthesis' ? '_gfin' : '_g'),
        model: gmodel,
        sys,
        readOnly: round === 'synthesis' || !acts,
        onProgress: signsTo(turn, acts),
      }),
    end: () => killRunsOf(`${reqId}_g`),
  };
}

/** `resumed`: the turn was cut earlier. */
export const sidesOf =
  (ports: SidePorts, turn: Turn, prompt: TurnPrompt, resumed: boolean) =>
  (house: TwoHouses, acts: boolean): Side =>
    house === 'Claude' ? claudeSide(ports, turn, prompt, acts, resumed) : gptSide(ports, turn, prompt, acts);
