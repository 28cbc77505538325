// How each of the two houses is run for one turn.
import type { Models } from '../../../accounts/main/models/index.ts';
import { providerForModel } from '../../../accounts/providers.ts';
import { isClaudeModel } from '../../../agents/main/claude/cli-args.ts';
import type { ClaudeDriver } from '../../../agents/main/claude/index.ts';
import type { CodexDriver } from '../../../agents/main/codex/index.ts';
import type { RunProgress, RunResult } from '../../../agents/records.ts';
import { claudeDisplayName } from '../../two-models/names.ts';
import type { Setting } from '../setting.ts';
import type { Turn, TurnPrompt } from '../turn.ts';

export interface SidePorts extends Pick<ClaudeDriver, 'claudePrompt'>, Pick<CodexDriver, 'codexExec'> {
  models: Pick<Models, 'selection' | 'mejorOpusDeLaApp' | 'codexConfigModelId' | 'gptModelName'>;
  setting: Pick<Setting, 'systemString'>;
}

export type Round = 'first' | 'second' | 'synthesis';

export interface Side {
  house: 'Claude' | 'ChatGPT';
  /**
   * The name of its model. Read once, so that a change of the configuration cannot swap it in the middle of the turn.
   */
  name: string;
  run(round: Round, note: string): Promise<RunResult>;
}

/** Tells which directives a side has read, and that it lives. The turn tells by itself who is at work. */
const signsTo =
  ({ onProgress }: Turn) =>
  ({ tokens, quoted }: RunProgress) =>
    onProgress(quoted ? { tokens, quoted } : { tokens: 0 });

/** The prompt with a note, and without the warning of a mandated review, which is not enforced here. */
const promptWith = ({ convo, langNote, noteA, noteB, noteC, tailT }: TurnPrompt, note: string) =>
  convo + langNote + noteA + noteB + noteC + note + tailT;

export function claudeSide(ports: SidePorts, turn: Turn, prompt: TurnPrompt, resumed: boolean): Side {
  const { selectedClaudeModelMain, selectedModelMain } = ports.models.selection;
  const cmodel =
    [turn.model, selectedClaudeModelMain, selectedModelMain].find(isClaudeModel) ?? ports.models.mejorOpusDeLaApp();
  // Under the id of a resumed turn the driver sends its own note for any prompt: ChatGPT's opening would be lost.
  const suffixes = { first: '', second: resumed ? '_r2' : '', synthesis: '_fin' };
  return {
    house: 'Claude',
    name: claudeDisplayName(cmodel),
    run: (round, note) =>
      ports.claudePrompt({
        prompt: promptWith(prompt, note),
        cwd: prompt.folder,
        reqId: turn.reqId && turn.reqId + suffixes[round],
        mode: turn.mode,
        model: cmodel,
        langOv: prompt.lang,
        noTools: round === 'synthesis',
        carpetaDocs: prompt.carpetaDocs,
        onProgress: signsTo(turn),
      }),
  };
}

export function gptSide(ports: SidePorts, turn: Turn, prompt: TurnPrompt): Side {
  const { model, mode, reqId } = turn;
  const namesCodexModel = !!model && model !== 'chatgpt' && providerForModel(model) === 'codex';
  const gmodel = namesCodexModel ? model : ports.models.codexConfigModelId();
  const sys = ports.setting.systemString(mode, prompt.lang, prompt.instructions);
  return {
    house: 'ChatGPT',
    name: ports.models.gptModelName(),
    run: (round, note) =>
      ports.codexExec({
        prompt: promptWith(prompt, note),
        dir: prompt.folder,
        reqId: reqId && reqId + (round === 'synthesis' ? '_gfin' : '_g'),
        model: gmodel,
        sys,
        readOnly: round === 'synthesis',
        onProgress: signsTo(turn),
      }),
  };
}
