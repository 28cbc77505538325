// What the houses need of the rest of the application.
import type { Models } from '../../../accounts/main/models/index.ts';
import type { SignIn } from '../../../accounts/main/sign-in/index.ts';
import type { ClaudeDriver, CompatHouses } from '../../../agents/main/claude/index.ts';
import type { CodexDriver } from '../../../agents/main/codex/index.ts';
import type { Continuation } from '../../../agents/main/continuation/index.ts';
import type { GrokHouse, MuseHouse } from '../../../agents/main/houses/isolated-run.ts';
import type { InstructionTexts } from '../../instructions/index.ts';
import type { Setting } from '../setting.ts';

export interface HousesPorts extends Pick<ClaudeDriver, 'claudePrompt'>, CodexDriver {
  setting: Pick<Setting, 'systemText' | 'systemString'>;
  /**
   * Muse and Grok turns call this anew each time, because the first call may be the one that
   * builds the texts.
   */
  texts(): Pick<InstructionTexts, 'ZUV_TCC' | 'ZUV_PRINCIPLES' | 'ZUV_IDENTITY'>;
  continuation: Pick<
    Continuation,
    | 'cruceClaude'
    | 'apuntaCruce'
    | 'resumeEntry'
    | 'latestCodexMtime'
    | 'codexThreads'
    | 'noteCodexTurn'
    | 'hiloTrasReinicioCodex'
  >;
  /**
   * A new value ends a thread saved under the user's own sign-in; a thread of a leased account is
   * held to its account instead.
   */
  signIn: Pick<SignIn, 'codexAuthGen'>;
  models: Pick<Models, 'codexConfigModelId'>;
  /**
   * A truthy answer sends the model down the Claude road. The "grok:" and "meta:" prefixes are
   * tested earlier, so it cannot claim those.
   */
  compat: Pick<CompatHouses, 'casaCompat'>;
  grok: GrokHouse;
  muse: MuseHouse;
}
