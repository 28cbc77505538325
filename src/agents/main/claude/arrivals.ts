// What reaches a folder while its agent runs, as when he pulls. The CLI takes changed settings up within two seconds,
// hooks and variables among them. But it first asks the hooks that it has, and any of them may refuse.
import { ownSettings } from '../../../accounts/main/claude-settings.ts';
import type { Environment } from '../../../base/main/services.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { isNewer, type Version } from './choice.ts';
import type { Further } from './key-guard.ts';
import type { ClaudeRun } from './ports.ts';

/** An older CLI may not know that hook, and then drops all settings that come with it. */
const FIRST_TO_ASK: Version = [2, 1, 48];

interface Start extends Pick<ClaudeRun, 'noTools'> {
  folder: string;
  env: Environment;
  version: Version | null;
}

/**
 * Whether a run must do without its folder's settings, and what its own say further. Where only what lies there now may
 * run, and the CLI cannot be kept from taking up more, it takes up nothing.
 */
export function sayOfFolder(
  { services, known, sendToPage }: Pick<MainContext, 'services' | 'known' | 'sendToPage'>,
  { folder, env, version, noTools }: Start,
): { isForeign: boolean; further?: Further } {
  const isForeign = !known.mayRunSettings(folder);
  if (isForeign) sendToPage('ws:kept-out');
  if (noTools === true) return { isForeign, further: 'sin-hooks' };
  if (isForeign || known.mayRunArrivals(folder)) return { isForeign };
  const asks = version && !isNewer(FIRST_TO_ASK, version) && !ownSettings(services, env).disableAllHooks;
  return asks ? { isForeign, further: 'sin-cambios' } : { isForeign: true };
}
