import type { Wording } from '../../../accounts/failures/wording.ts';
import type { Effort } from '../../../accounts/main/effort/index.ts';
import type { Models } from '../../../accounts/main/models/index.ts';
import type { SignIn } from '../../../accounts/main/sign-in/index.ts';
import type { Processes } from '../../../agents/main/processes/index.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { CredentialVault } from '../../../vault/main/index.ts';
import type { InstructionTexts } from '../../instructions/index.ts';
import type { Approvals } from '../approvals.ts';
import type { Setting } from '../setting.ts';

export interface DirectPorts extends Pick<Approvals, 'approveRun'> {
  setting: Pick<Setting, 'project' | 'carpetaDeTrabajo'>;
  texts(): InstructionTexts;
  signIn: Pick<SignIn, 'loadSession' | 'refreshOAuth' | 'codexEnv'>;
  effort: Pick<Effort, 'esfuerzoDe'>;
  models: Pick<Models, 'anthropicModel'>;
  wording: Pick<Wording, 'friendlyCliError' | 'tokenLimitMsg'>;
  processes: Pick<Processes, 'exec'>;
  vault: Pick<CredentialVault, 'loadVault' | 'setEntry' | 'deleteEntry'>;
  citations: {
    /** The context with a one-line note in place of the notes and flows that this very list of messages cited. */
    sinNotas(ctx: string, messages: readonly ChatMessage[]): string;
  };
}
