// The application's own Grok provider, and one for each folder of leased credentials.
import { join } from 'node:path';
import { cliPaths } from '../../../../accounts/main/cli-paths.ts';
import { baseSuscripciones, subscriptionProviderIsActive } from '../../../../accounts/main/turn-scope.ts';
import type { GrokPorts, GrokProvider } from './parts.ts';
import { createGrokProvider } from './provider.ts';

export interface GrokInstances {
  grokProvider(): GrokProvider;
  subscriptionGrokProvider(): GrokProvider;
  /** The provider of the leased account while one is held, else the application's own. */
  activeGrokProvider(): GrokProvider;
  /** Forgets the provider of a turn that has ended, and whose folder is gone. */
  forgetGrokProvider(folder: string): void;
}

export function createGrokInstances(profile: string, ports: GrokPorts): GrokInstances {
  let _grokProvider: GrokProvider | undefined;
  const _grokPorCarpeta = new Map<string, GrokProvider>();

  const make = (userDataDir: string, runtimeDir: string) =>
    createGrokProvider(ports, { userDataDir, runtimeDir, baseEnv: cliPaths.CLAUDE_ENV });

  function grokProvider(): GrokProvider {
    _grokProvider ??= make(profile, cliPaths.RUNTIME_DIR);
    return _grokProvider;
  }

  function subscriptionGrokProvider(): GrokProvider {
    const folder = join(baseSuscripciones(profile), 'grok');
    // Outside macOS nothing proves where a shared program came from.
    const runtimeDir = ports.services.platform === 'linux' ? join(folder, 'runtime') : cliPaths.RUNTIME_DIR;
    const provider = _grokPorCarpeta.get(folder) ?? make(folder, runtimeDir);
    _grokPorCarpeta.set(folder, provider);
    return provider;
  }

  return {
    grokProvider,
    subscriptionGrokProvider,
    activeGrokProvider: () => (subscriptionProviderIsActive('grok') ? subscriptionGrokProvider() : grokProvider()),
    forgetGrokProvider: (folder) => void _grokPorCarpeta.delete(folder),
  };
}
