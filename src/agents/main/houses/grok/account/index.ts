// The account of one Grok provider: its sign-in, what is left of its plan, and its models.
import { attemptAsync } from '../../../../../base/answer.ts';
import { waits } from '../../../../waits.ts';
import type { GrokBinary, GrokExec, GrokFigures, GrokHome, GrokPorts, GrokSignIn, PrivateFiles } from '../parts.ts';
import { createAcp } from './acp.ts';
import { createAuthStore } from './auth-store.ts';
import { parseBillingResult } from './billing.ts';
import { parseModelsText } from './model-list.ts';
import { createGrokSignIn } from './sign-in.ts';

export function createGrokAccount(
  ports: GrokPorts,
  home: GrokHome,
  files: PrivateFiles,
  binary: GrokBinary,
  exec: GrokExec,
): GrokSignIn & GrokFigures {
  const store = createAuthStore(ports.services, home, files);
  const _acpExt = createAcp(ports, home, binary);
  const billingMethod = `${new URL(ports.services.endpoints.xaiWeb).hostname}/billing`;

  let nextInstall = 0;

  async function askUsage(): Promise<unknown> {
    if (!store.read().loggedIn) return null;
    const launch = (await binary._trustedLaunch()) ?? (await installAndLaunch());
    return launch && _acpExt(billingMethod, launch);
  }

  /**
   * Installs a missing program, once an hour at most: the usage is asked every few minutes, and 130 MB that fail to
   * arrive are not worth that.
   */
  async function installAndLaunch() {
    const { clock } = ports.services;
    if (clock.monotonic() < nextInstall) return null;
    nextInstall = clock.monotonic() + waits.grokInstallAgain;
    await binary.ensureInstalled();
    return binary._trustedLaunch();
  }

  return {
    ...createGrokSignIn(ports, home, store, binary, exec),
    usage: async () => parseBillingResult(await attemptAsync(askUsage)),
    async models() {
      const listing = await attemptAsync(() => exec(home.bin, ['models'], { timeoutMs: waits.grokModels }));
      return parseModelsText(listing?.stdout ?? '');
    },
  };
}
