// A compatible house's key never travels in an argument or a variable: the CLI reads it from a file of its own.
import { basename, delimiter, dirname, join } from 'node:path';
import { settingsIn } from '../../../accounts/main/claude-settings.ts';
import { cliPaths } from '../../../accounts/main/cli-paths.ts';
import { placeClaude } from '../../../accounts/main/placed-claude.ts';
import { inTurnScope, sesionSuscripcion, type TurnScope } from '../../../accounts/main/turn-scope.ts';
import type { ProviderCredential } from '../../../accounts/records.ts';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import type { Cancel } from '../../../base/clock.ts';
import { recordOf } from '../../../base/json.ts';
import { readHeadUtf8 } from '../../../base/main/read.ts';
import type { Environment, FileSystem, Services } from '../../../base/main/services.ts';
import { PRIVATE, PRIVATE_FOLDER } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { claudeFolder } from '../../../workspaces/main/links/names.ts';
import { waits } from '../../waits.ts';
import { beforeCommands, isKeyFilePath, ownClaude } from '../houses/compat/environment.ts';
import type { CompatArgs } from './cli-args.ts';
import type { CompatModel } from './compat-houses.ts';
import type { ClaudePorts } from './ports.ts';

/** Lives exactly as long as one child. */
export interface CompatSetup {
  args: CompatArgs;
  env: Environment;
  /** Every key that the file has held. */
  readonly keys: ReadonlySet<string>;
  /** Starts the renewal of the key. */
  vigila(): void;
  /** Stops it and removes the key file. Harmless the second time. */
  cierra(): void;
}

type SetupPorts = Pick<ClaudePorts, 'compat' | 'leases' | 'signIn'>;

/** Writes the key by a rename, so that the CLI reads the old one or the new one, never a part. */
export function escribeTokenCompat(fs: FileSystem, file: string, key: string): void {
  const draft = `${file}.${process.pid}.tmp`;
  try {
    fs.writeFileSync(draft, key, { mode: PRIVATE });
    fs.renameSync(draft, file);
  } catch (failure) {
    attempt(() => fs.unlinkSync(draft));
    throw failure;
  }
}

/**
 * Makes a plain path to the key's file. The CLI reads the key by a shell command, whose path may hold no blank and no
 * accent. A profile's often does: such a turn's folder gets a link of a plain name, while the key stays where it is.
 */
function plainWayTo({ fs, folders }: Services, file: string) {
  if (isKeyFilePath(file)) return { path: file, remove() {} };
  const folder = fs.mkdtempSync(join(folders.temp, 'zuv-'));
  const link = join(folder, 'turno');
  fs.symlinkSync(dirname(file), link);
  return { path: join(link, basename(file)), remove: () => fs.rmSync(folder, { recursive: true, force: true }) };
}

/** Renews the lease. Call it under the provider's lock. It never undoes a move to another account, nor makes one. */
async function leaseAgain(ports: SetupPorts, scope: TurnScope, accountId: string): Promise<ProviderCredential | null> {
  const previous = scope.cred;
  if (previous?.account_id !== accountId) return null;
  const fresh = await inTurnScope(scope, () => ports.leases.subscriptionsCredential(scope.provider, true, accountId));
  if (fresh.account_id !== accountId) scope.cred = previous;
  return fresh;
}

/** Answers `preparaCompat`, which throws when the turn cannot use the house. */
export function createCompatSetups(context: MainContext, ports: SetupPorts) {
  const { fs, clock, folders } = context.services;
  /** Numbers the files: a later launch of the same turn must not share one that an earlier child's end removes. */
  let _compatSeq = 0;

  return function preparaCompat(house: CompatModel): CompatSetup {
    const { compat } = ports;
    const scope = sesionSuscripcion();
    if (scope?.provider !== house.provider || !scope.cred || !scope.dir) {
      const sentence = `${house.name} funciona con las cuentas de Redezod: no hay credencial para este turno.`;
      throw Object.assign(new Error(sentence), { needsUser: true });
    }
    const base = compat.baseAnthropic(house.provider, scope.cred);
    const firstKey = compat.tokenCompat(scope.cred);
    fs.mkdirSync(scope.dir, { recursive: true, mode: PRIVATE_FOLDER });
    attempt(() => fs.chmodSync(scope.dir, PRIVATE_FOLDER));

    const file = join(scope.dir, `compat.${process.pid}.${++_compatSeq}.token`);
    const commandsFile = `${file}.sh`;
    const way = plainWayTo(context.services, file);
    const keys = new Set<string>();
    let stopChecks: Cancel | undefined;

    function escribe(key: string): void {
      keys.add(key);
      escribeTokenCompat(fs, file, key);
    }

    const renewer = compat.renovadorCompat({
      inicial: scope.cred,
      pide: (accountId) =>
        compat.conCandado(
          () => ports.leases.acquireSubscriptionProviderLock(house.provider),
          async (): Promise<ProviderCredential | null> =>
            renewer.cerrado() ? null : leaseAgain(ports, scope, accountId),
          waits.compatLock,
        ),
      escribe,
      borra() {
        attempt(way.remove);
        fs.rmSync(file, { force: true });
        fs.rmSync(commandsFile, { force: true });
      },
    });

    function vigila(): void {
      if (renewer.cerrado() || stopChecks) return;
      const check = () => void attemptAsync(() => renewer.tic());
      check();
      stopChecks = clock.every(waits.compatRenewal, check);
    }

    function cierra(): void {
      stopChecks?.();
      void attemptAsync(() => renewer.cierra());
    }

    try {
      escribe(firstKey);
      const own = recordOf(settingsIn(fs, claudeFolder(folders.home)).env) as Environment;
      const ownCommands = readHeadUtf8(fs, own.CLAUDE_ENV_FILE ?? '', MiB);
      const programs = placeClaude(context, 'programas', ownClaude(cliPaths.CLAUDE_BIN));
      fs.writeFileSync(commandsFile, beforeCommands(Object.keys(own), programs) + ownCommands, { mode: PRIVATE });
      const sealed = compat.entornoCompat(ports.signIn.claudeRunEnv().env, house, base);
      const withPrograms = (path?: string) => [programs, path].join(delimiter);
      const env = { ...sealed, PATH: withPrograms(sealed.PATH), CLAUDE_ENV_FILE: commandsFile };
      // The user's own search path is for what the CLI starts. The CLI itself may need a `node` that is not on it.
      const PATH = withPrograms(own.PATH ?? sealed.PATH);
      const settings = compat.ajustesCompat(way.path, { ...own, ...env, PATH });
      const args = { id: house.id, settings, effort: house.effort };
      return { args, env, keys, vigila, cierra };
    } catch (failure) {
      cierra();
      throw failure;
    }
  };
}
