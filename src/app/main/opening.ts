// All that happens before the features are loaded. It is a small script of its own, so that Chromium starts while Node
// reads the large one. What both scripts import exists twice: nothing that a feature keeps in a module can be used here.
import { scrubProviderCredentialEnv } from '../../accounts/main/provider-variables.ts';
import { withholdVariables } from '../../accounts/main/withheld.ts';
import { attemptAsync } from '../../base/answer.ts';
import { keepHeapTight } from '../../base/main/heap.ts';
import type { Services } from '../../base/main/services.ts';
import { outliveOutput } from '../../base/main/terminal.ts';
import { keepOthersOut } from '../../base/main/umask.ts';
import { makeServerKey } from '../../relay/main/local/key.ts';
import { createShell } from '../../shell/main/index.ts';
import { mayLeaveAtOnce } from '../../updates/main/places.ts';
import { openPageStorage } from './page-state.ts';
import { browserSwitches, decideRunMode } from './run-mode.ts';

export type Opening = ReturnType<typeof open>;

/** Fixes the run mode and the profile folder and starts nothing. Throws when the start must be refused. */
export function open(given: Services) {
  const services = { ...given, spawn: keepOthersOut(given.spawn) };
  const decided = decideRunMode(services);
  const { profile, modes } = decided;
  const runMode = { ...decided, serverKey: modes.ZUV_LOCAL ? makeServerKey() : undefined };
  keepHeapTight();
  outliveOutput();
  services.fs.mkdirSync(profile, { recursive: true, mode: 0o700 });
  const switches = browserSwitches(services, profile, runMode.serverKey);
  // Any local program of the user can read Chromium's environment, and Chromium has no use for a key.
  const environment = () => scrubProviderCredentialEnv(services.env);
  const storage = openPageStorage(services, profile, modes.ZUV_WEB_MODE);
  return { services, runMode, storage, ...createShell({ services, profile, switches, environment, storage }) };
}

/**
 * Takes the lock and starts Chromium. This is only a head start: `runMain` asks for both again, and deals with whatever
 * fails.
 */
export async function startBrowserEarly({ services, runMode, shell: { lifecycle } }: Opening): Promise<void> {
  withholdVariables(services.env);
  if (!(await attemptAsync(() => lifecycle.takeSingleInstanceLock()))) return;
  if (!mayLeaveAtOnce(services, runMode.profile)) lifecycle.warmUp();
}
