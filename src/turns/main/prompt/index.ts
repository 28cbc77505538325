// The road through an agent CLI: the prompt that every house runs on, then one house or two.
import { providerForModel } from '../../../accounts/providers.ts';
import type { ModelId } from '../../../accounts/records.ts';
import type { CompatHouses } from '../../../agents/main/claude/index.ts';
import { readGivenTexts } from '../../../agents/main/given-texts.ts';
import { createReadDirectives } from '../../../agents/main/read-directives.ts';
import { turnoCancelado } from '../../../agents/main/running-turns.ts';
import type { MuseNames } from '../../../agents/model-names.ts';
import type { Services } from '../../../base/main/services.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { instruccionesDelProyecto } from '../../../prompts/main/index.ts';
import { REVIEW_SENTINEL, tailLangMandate, withoutSentinels } from '../../language.ts';
import { isOnClaude } from '../../two-models/decision.ts';
import { claudeDisplayName } from '../../two-models/names.ts';
import type { Houses } from '../houses/index.ts';
import type { Setting } from '../setting.ts';
import {
  failureOf,
  hasActed,
  RETIRED_MODEL,
  type Road,
  stopped,
  type Turn,
  type TurnPrompt,
  turnFailure,
} from '../turn.ts';
import type { TwoModels } from '../two-models/index.ts';
import { type ConversationPorts, conversationOf } from './conversation.ts';
import {
  folderNote,
  identityNoteOf,
  languageNote,
  modelNote,
  reviewWarning,
  type VaultListings,
  vaultBlock,
} from './notes.ts';
import { openTaskOf, tellIfTooLong } from './open-task.ts';
import { createWindows } from './window.ts';

/**
 * Extends the conversation's ports, so `assemble` can hand this one object on to `conversationOf`.
 */
export interface CliRoadPorts extends ConversationPorts {
  setting: Pick<Setting, 'carpetaDeTrabajo'>;
  vault: VaultListings;
  compat: Pick<CompatHouses, 'casaCompat'>;
  museNombre: MuseNames;
  twoModels: TwoModels;
  houses: Houses;
}

/**
 * The tests run in turn, and what passes none of them is called 'ChatGPT', as 'o9' is.
 * 'grok:grok-4.1' loses both of its prefixes and becomes 'Grok 4.1', while 'grok:4' loses its one
 * and becomes 'Grok 4'; 'gpt-5.5' becomes 'GPT-5.5'.
 */
function displayName(model: ModelId, museNombre: MuseNames): string {
  if (model.startsWith('meta:')) return museNombre(model.slice('meta:'.length));
  if (model.startsWith('grok:')) return `Grok ${model.replace(/^grok:(?:grok-)?/, '')}`;
  if (isOnClaude(model)) return claudeDisplayName(model);
  return model.startsWith('gpt-') ? model.replace('gpt', 'GPT') : 'ChatGPT';
}

/** Notes the directives in what the agent is given beside the conversation, and in what its program gives it. */
function noteGiven(services: Services, { onProgress }: Turn, prompt: TurnPrompt): Promise<void> {
  const directives = createReadDirectives((quoted) => onProgress({ tokens: 0, quoted }));
  // The added line break ends the last line of each text, so it cannot run into the first line of
  // the next.
  for (const text of [prompt.instructions, prompt.noteB, prompt.noteC]) directives.given(`${text}\n`);
  return readGivenTexts(services, prompt.folder, directives);
}

export function createCliRoad({ services }: MainContext, ports: CliRoadPorts): { runTurnCli: Road } {
  // Made once for the road, not once a turn: its turns share this one function, and `convId` tells
  // it whose messages it cuts.
  const windowOf = createWindows();

  async function assemble(turn: Turn): Promise<TurnPrompt> {
    const { cwd, mode, ctx, ctxTail, model = '' } = turn;
    const folder = ports.setting.carpetaDeTrabajo(cwd, mode);
    // With `false` the answer may be empty: a turn that falls back to the home folder works there,
    // but gets '' here and so no project instructions.
    const carpetaDocs = ports.setting.carpetaDeTrabajo(cwd, mode, false);
    const openTask = openTaskOf(turn);
    const recent = windowOf(turn.convId, turn.messages, openTask);
    const convo = await conversationOf(ports, turn, { openTask, recent }, folder);

    const house = ports.compat.casaCompat(model);
    const shownName = house?.name ?? displayName(model, ports.museNombre);
    const identityNote = house ? identityNoteOf(house) : '';
    const lang = tailLangMandate(ctxTail);
    // Read from the raw tail, because `withoutSentinels` takes the marker out of the text that the
    // agent gets.
    const mandatesCross = !!ctxTail?.includes(REVIEW_SENTINEL);

    const langNote = languageNote(lang);
    const noteA = folderNote(folder) + modelNote(shownName) + identityNote;
    // The open task stands before the window here, so a word in it can call for vault values even
    // when the window has dropped it. A message that is in both changes nothing, since one hit is
    // enough.
    const { noteB, vaultInjected } = vaultBlock(ports.vault, turn, openTask, [...openTask, ...recent]);
    const noteC = ctx ? `\n\n${ctx}` : '';
    const tailT = ctxTail ? `\n\n${withoutSentinels(ctxTail)}` : '';
    // The warning comes first: the agent must know of the review before it plans.
    const directive = (mandatesCross ? reviewWarning() : '') + langNote + noteA + noteB + noteC + tailT;
    return {
      folder,
      carpetaDocs,
      instructions: instruccionesDelProyecto(services.fs, carpetaDocs),
      lang,
      openTask,
      convo,
      langNote,
      noteA,
      noteB,
      noteC,
      tailT,
      identityNote,
      directive,
      shownName,
      vaultInjected,
      mandatesCross,
    };
  }

  return {
    async runTurnCli(turn) {
      // Comes before the first progress report. Nothing has run yet, so the turn may be sent
      // again.
      if (turnoCancelado(turn.reqId)) return stopped({ safeToReplay: true });
      turn.onProgress({ label: 'Thinking…', tokens: 0 });
      if (!providerForModel(turn.model))
        throw turnFailure(RETIRED_MODEL, { needsUser: true, safeToReplay: true, hadAction: false });
      // Stands outside the `try`, so a failure here, such as a working folder that is gone,
      // reaches the caller as it is.
      const prompt = await assemble(turn);
      const reading = noteGiven(services, turn, prompt);
      turn.onProgress({ tokens: 0, models: [prompt.shownName] });
      try {
        const order = ports.twoModels.orderFor(turn);
        const outcome = await (order ? ports.twoModels.run(turn, prompt, order) : ports.houses.run(turn, prompt));
        // The reading runs beside the model. A turn that ran through waits for it, so what it
        // quotes is reported before the outcome; one that was aborted or that threw does not.
        if (!outcome.aborted) await reading;
        return outcome;
      } catch (thrown) {
        const failure = failureOf(thrown);
        // Every CLI has its own words for a folder that went during the wait for a slot. A run that may have worked in
        // it keeps its own failure, which says so.
        if (failure.safeToReplay !== false && !hasActed(failure)) {
          // Called for what it throws: if the folder is gone, that failure replaces the caught
          // one. Otherwise the result is dropped and the caught failure goes on.
          ports.setting.carpetaDeTrabajo(turn.cwd, turn.mode);
        }
        throw tellIfTooLong(failure, turn);
      }
    },
  };
}
