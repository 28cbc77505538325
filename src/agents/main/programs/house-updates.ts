// The steps of one update of each house's CLI. None judges a Claude or Codex update by npm's word alone.
import { join } from 'node:path';
import { cliPaths, refreshBins } from '../../../accounts/main/cli-paths.ts';
import type { CliHouse } from '../../../accounts/records.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { CliUpdateResult } from '../../records.ts';
import type { Ending } from './npm.ts';
import { BROKEN, createNpmUpdate, type Flight, type NpmUpdateTools } from './npm-update.ts';
import { CLAUDE_PACKAGE, canInstall, npmPrefixOf, ownPrefix } from './packages.ts';
import type { ProgramsPorts } from './ports.ts';
import type { Stamps } from './stamps.ts';

export type HouseUpdates = Record<CliHouse, (flight: Flight) => Promise<CliUpdateResult>>;

export interface UpdateTools extends NpmUpdateTools {
  stamps: Stamps;
}

/**
 * Success needs both a run that ended well and a version that can be read afterwards. A run that
 * reports success but leaves `after` empty gives `ok: false`, `changed: false` and `BROKEN`. A
 * failed run may still have `changed: true`, when another version answers after it.
 */
function resultOf({ ok: ran, ...run }: Ending, before: string, after: string): CliUpdateResult {
  const ok = ran && after !== '';
  const result = { ok, before, after, changed: after !== '' && after !== before };
  if (ok) return result;
  // Stands before the other errors, so a run that was cut off is named as such whatever code it
  // left.
  if (run.timeout) return { ...result, error: 'tiempo agotado' };
  return { ...result, error: run.error ?? (ran ? BROKEN : `código ${run.code}`) };
}

export function createHouseUpdates(context: MainContext, ports: ProgramsPorts, tools: UpdateTools): HouseUpdates {
  const { fs } = context.services;
  const { npm, stamps } = tools;
  const updateByNpm = createNpmUpdate(context.services, tools);
  const versionOf = (program: string) => tools.versions.versionCorta(program, ['--version']);

  return {
    async claude(flight) {
      // Waited for before the path is read, because the choice decides which copy `CLAUDE_BIN`
      // names.
      await ports.choice().esperaEleccionClaude();
      const program = cliPaths.CLAUDE_BIN;
      if (!fs.existsSync(program)) return { ok: false, error: 'Claude no está instalado' };
      // Noted as failed before any work, so an update that is cut short does not pass for a
      // success. The stamp at the end replaces it.
      stamps.anotaSelloCli('claude', false);
      // The launcher may be a link, and only its real path shows whether the copy belongs to an
      // npm package.
      const isPackage = fs.realpathSync(program).includes('node_modules/@anthropic-ai/claude-code');
      const home = isPackage ? npmPrefixOf(fs, program) : undefined;
      // A copy that only an administrator can change stays as it is, and a newer private one takes its place.
      const prefix = home && (canInstall(fs, home, CLAUDE_PACKAGE) ? home : cliPaths.RUNTIME_DIR);
      const before = await versionOf(program);
      let run: Ending;
      // A package goes to its own prefix or the private one. Anything else has no prefix here and
      // is left to its own updater.
      if (prefix) {
        // The npm of the same prefix goes first; the general one serves where there is none.
        const beside = join(prefix, 'bin/npm');
        const npmProgram = fs.existsSync(beside) ? beside : cliPaths.NPM_BIN;
        run = await updateByNpm({ house: 'claude', program, before, npm: npmProgram, prefix }, flight);
      } else {
        // Its own updater changes versions in one step and holds up nobody.
        run = await npm.mantenimiento({ program, args: ['update'], isLong: true });
      }
      // The new version may lie in another place than the old. The choice is made again before
      // `CLAUDE_BIN` is read for the version after the update; `program` would still name the old
      // copy.
      await ports.choice().eligeClaudeMasNuevo();
      const result = resultOf(run, before, await versionOf(cliPaths.CLAUDE_BIN));
      stamps.anotaSelloCli('claude', result.ok, result.after, flight.publicada);
      return result;
    },
    async codex(flight) {
      const program = cliPaths.CODEX_BIN;
      if (!fs.existsSync(program)) return { ok: false, error: 'Codex no está instalado' };
      stamps.anotaSelloCli('codex', false);
      const before = await versionOf(program);
      // The target is our own prefix wherever the present program lies, so the update can leave
      // the old copy untouched and put a new one elsewhere.
      const npmUpdate = { house: 'codex' as const, program, before, npm: cliPaths.NPM_BIN, prefix: ownPrefix() };
      const run = await updateByNpm(npmUpdate, flight);
      // Must come before the second version is read, since `CODEX_BIN` may point to the new copy
      // only after it.
      await refreshBins(context);
      const result = resultOf(run, before, await versionOf(cliPaths.CODEX_BIN));
      stamps.anotaSelloCli('codex', result.ok);
      return result;
    },
    async grok() {
      stamps.anotaSelloCli('grok', false);
      const { ok, skipped, message, before = '', after = '', changed = false } = await ports.updateGrok();
      // The stamp written above stays as a failure, and `changed` is false whatever the port
      // reported.
      if (!ok) return { ok, before, after, changed: false, error: message };
      // Without the vendor's version nothing is known, so the next look comes sooner.
      if (!skipped) stamps.anotaSelloCli('grok', true);
      return { ok, before, after, changed, skipped };
    },
  };
}
