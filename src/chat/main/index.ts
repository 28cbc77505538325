import type { MainContext } from '../../bridge/main/context.ts';
import { registerAttachments } from './attachments.ts';
import { registerClipboard } from './clipboard.ts';
import { type CurrentProject, registerOpening } from './opening.ts';

export function register(context: MainContext, project: CurrentProject): void {
  registerAttachments(context);
  registerClipboard(context);
  registerOpening(context, project);
}
