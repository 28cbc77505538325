import type { ChatHost } from '../../conversations/live/host.ts';
import { checkFolder } from '../../workspaces/page/index.ts';

/**
 * Whether the folder that the chat names when this answers is there, or it names none. A rename is told to one
 * question only, and a save may undo it, so the answer about the folder that it named before proves nothing.
 */
export async function hasRunFolder(host: ChatHost): Promise<boolean> {
  const asked = host.folder();
  if (!asked) return true;
  const place = await checkFolder(asked);
  if (!host.isCurrent()) return false;
  const named = host.folder();
  if (place && place === named) return true;
  return named !== asked && hasRunFolder(host);
}
