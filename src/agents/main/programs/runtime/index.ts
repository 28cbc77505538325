// The application's own copies of Node.js, Claude Code and Codex, in the profile.
import { join } from 'node:path';
import { cliPaths, refreshBins } from '../../../../accounts/main/cli-paths.ts';
import { runtimeBinFolder } from '../../../../accounts/main/cli-search.ts';
import type { StageListener } from '../../../../accounts/main/ports.ts';
import { attempt, messageOf } from '../../../../base/answer.ts';
import { isBelow } from '../../../../base/paths.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import { CLOSED, type Npm } from '../npm.ts';
import {
  CLAUDE_PACKAGE,
  type CliPackage,
  CODEX_PACKAGE,
  installArgs,
  limpiaRestosNpm,
  ownPrefix,
  packageId,
} from '../packages.ts';
import type { ProgramsPorts } from '../ports.ts';
import { prepareClaude } from './claude-package.ts';
import { isCodexWhole } from './codex-package.ts';
import { installNode, UNPINNED } from './node-install.ts';
import { closeRuntimeFolders, trustedRuntimeNode } from './trusted-node.ts';

const PACKAGES = [CLAUDE_PACKAGE, CODEX_PACKAGE];

export interface PrivateRuntime {
  /**
   * Each installs what is missing, and rejects when it cannot. Of several callers the first hears every stage, each
   * other one only where things stand.
   */
  ensureRuntime(onStage?: StageListener): Promise<void>;
  ensureCodex(onStage?: StageListener): Promise<void>;
}

export function createRuntime(context: MainContext, ports: ProgramsPorts, npm: Npm): PrivateRuntime {
  const { services, modes } = context;
  const { fs, platform } = services;
  let _runtimeEnsuring: Promise<void> | undefined;
  let runningStage = '';

  const hasCodex = () => isCodexWhole(services);

  const hasOwnClaude = () => prepareClaude(fs, cliPaths.RUNTIME_DIR, undefined, platform);

  function hasEngines(): boolean {
    const isPrivate = platform === 'linux' || modes.ZUV_LOCAL;
    return (isPrivate ? hasOwnClaude() : fs.existsSync(cliPaths.CLAUDE_BIN)) && hasCodex();
  }

  /** The packages that the runtime lacks. Agents may be at work with the other one, so that is left alone. */
  function missingEngines(): CliPackage[] {
    if (hasEngines()) return [];
    const hasOwnCodex = isBelow(cliPaths.CODEX_BIN, cliPaths.RUNTIME_DIR) && hasCodex();
    return PACKAGES.filter((each) => !(each === CLAUDE_PACKAGE ? hasOwnClaude() : hasOwnCodex));
  }

  /**
   * Installs in npm's queue: an update that rewrites a package looks like a missing one, and a second npm in the same
   * folder would break both. Answers the end of npm's errors, or nothing when there was no need for it any more.
   */
  async function installMissing(missing: () => CliPackage[], stage: () => void, args: string[]) {
    // The npm before it can take minutes.
    if (missing().length) stage();
    const { outcome } = await npm.conNpm(cliPaths.RUNTIME_DIR, async () => {
      const ids = missing().map(packageId);
      if (!ids.length) return { outcome: undefined, cierre: CLOSED };
      for (const each of PACKAGES) await limpiaRestosNpm(fs, cliPaths.RUNTIME_DIR, each);
      const outcome = await npm.install(cliPaths.RUNTIME_DIR, cliPaths.NPM_BIN, [...args, ...ids]);
      // Without its program it would still look installed to whoever signs in next.
      if (!hasOwnClaude()) attempt(() => fs.unlinkSync(join(runtimeBinFolder(context), 'claude')));
      return { outcome, cierre: CLOSED };
    });
    await refreshBins(context);
    return outcome;
  }

  async function bootstrap(onStage: StageListener): Promise<void> {
    if (!(await trustedRuntimeNode(context))) {
      await installNode(context, ports, onStage);
      await refreshBins(context);
      if (!(await trustedRuntimeNode(context))) throw new Error(UNPINNED);
    }
    const stage = () => onStage('Preparando Telvano: instalando los motores de IA (unos minutos)…');
    const args = installArgs(cliPaths.RUNTIME_DIR, '--ignore-scripts');
    const npmRun = await installMissing(missingEngines, stage, args);
    if (npmRun && npmRun.code !== 0) throw new Error(`Engine install failed. ${npmRun.stderr.slice(-200)}`);
    if (!hasEngines()) throw new Error('The AI engines could not be installed automatically.');
    onStage('');
  }

  async function ensureRuntime(onStage: StageListener = () => {}): Promise<void> {
    if (runningStage) onStage(runningStage);
    closeRuntimeFolders(context);
    await refreshBins(context);
    if (!_runtimeEnsuring && (await trustedRuntimeNode(context)) && hasEngines()) return;
    _runtimeEnsuring ??= bootstrap((stage) => {
      runningStage = stage;
      onStage(stage);
    }).finally(() => {
      _runtimeEnsuring = undefined;
      runningStage = '';
    });
    return _runtimeEnsuring;
  }

  async function ensureCodex(onStage: StageListener = () => {}): Promise<void> {
    if (hasCodex()) return;
    // Where nothing can be downloaded, the user may have installed it meanwhile.
    await refreshBins(context);
    if (hasCodex()) return;
    await ensureRuntime(onStage);
    if (hasCodex()) return;
    const failure = 'Could not set up ChatGPT sign-in automatically';
    const stage = () => onStage('Setting up ChatGPT sign-in (one-time)…');
    const missingCodex = () => (hasCodex() ? [] : [CODEX_PACKAGE]);
    const npmRun = await installMissing(missingCodex, stage, installArgs(ownPrefix())).catch((cause: unknown) => {
      throw new Error(`${failure}: ${messageOf(cause)}`);
    });
    if (!hasCodex()) throw new Error(`${failure}. ${npmRun?.stderr.slice(-160) ?? ''}`);
  }

  return { ensureRuntime, ensureCodex };
}
