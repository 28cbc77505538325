import type { MainContext } from '../../bridge/main/context.ts';
import { registerAttachments } from './attachments.ts';
import { registerClipboard } from './clipboard.ts';
import { registerDictation } from './dictation.ts';
import type { DictationPorts } from './dictation-ports.ts';
import { type CurrentProject, registerOpening } from './opening.ts';

export { showFile } from './show-file.ts';

export function register(context: MainContext, project: CurrentProject, dictation: DictationPorts): void {
  registerAttachments(context);
  registerClipboard(context);
  registerOpening(context, project);
  registerDictation(context, dictation);
}
