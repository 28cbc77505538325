// The Grok program of one provider: whether it may run, its installation and its updates.
import { createQueue } from '../../../../../base/queue.ts';
import type { GrokUpdateResult } from '../../../../records.ts';
import type { GrokBinary, GrokExec, GrokHome, GrokPorts, InstallResult, OnStage, PrivateFiles } from '../parts.ts';
import { createDirect, type Follower } from './direct.ts';
import { createInstaller } from './installer.ts';
import { createLaunches } from './launch.ts';
import { aseguraMac } from './mac-tools.ts';
import { makePrivateWay } from './private-files.ts';
import { createSharedInstall } from './shared-install.ts';
import { createTrust } from './trust.ts';
import { _actualizaDirecto } from './update.ts';
import { createValidation } from './validation.ts';

/**
 * Installing, updating and linking, one at a time for all providers, which may share a program. What runs inside must
 * not ask for it again.
 */
const conBinario = createQueue();

export interface GrokBinarySettings {
  /** SHA-256 of the vendor's installer scripts that may run where there is no direct download. Without any, none does. */
  installerDigests?: ReadonlySet<string>;
}

export function createGrokBinary(
  ports: GrokPorts,
  home: GrokHome,
  files: PrivateFiles,
  exec: GrokExec,
  { installerDigests = new Set() }: GrokBinarySettings = {},
): GrokBinary {
  const { services } = ports;
  const trust = createTrust(services, home, files);
  const launches = createLaunches(ports, home, files, trust);
  const validation = createValidation(home, exec, trust, launches);
  const direct = createDirect(services, home, files, trust, validation);
  const installer = createInstaller(services, home, files, exec, trust, validation, installerDigests);
  const usaDirecto = services.platform === 'darwin' || services.platform === 'linux';
  let updating: Promise<GrokUpdateResult> | undefined;

  function _preparaCarpetas(): void {
    const { userDataDir, runtimeDir, binDir, grokHome, tmpDir, downloads } = home;
    // A turn whose credential needs no file has no folder yet.
    makePrivateWay(services.fs, files, userDataDir);
    for (const folder of [userDataDir, runtimeDir, binDir, home.home, grokHome, tmpDir, downloads])
      files._privateDir(folder);
  }

  async function _ensureInstalled(follower: Follower): Promise<InstallResult> {
    if (follower.isAborted?.()) return { aborted: true };
    _preparaCarpetas();
    return usaDirecto ? direct._aseguraDirecto(follower) : installer.install(follower);
  }

  async function _performUpdate(onStage?: OnStage): Promise<GrokUpdateResult> {
    _preparaCarpetas();
    return usaDirecto ? _actualizaDirecto(services, direct, trust, validation, onStage) : installer.update(onStage);
  }

  return {
    installed: trust.installed,
    ...launches,
    turnLaunch: () =>
      conBinario(async () => {
        const launch = await launches._trustedLaunch();
        if (launch || !usaDirecto) return launch;
        const result = await direct._aseguraDirecto({});
        return 'aborted' in result ? null : launches._trustedLaunch();
      }),
    ensureInstalled: createSharedInstall(
      (follower) => conBinario(() => _ensureInstalled(follower)),
      () => updating,
    ),
    update(onStage) {
      updating ??= conBinario(() => _performUpdate(onStage)).finally(() => {
        updating = undefined;
      });
      return updating;
    },
    _aseguraMac: () => aseguraMac(services.fs, home, files, ports.macServer()),
  };
}
