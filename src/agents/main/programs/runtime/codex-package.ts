// npm calls an installation a success even when the line went dead and the package with the program itself is missing.
import { join } from 'node:path';
import { cliPaths } from '../../../../accounts/main/cli-paths.ts';
import { recordOf } from '../../../../base/json.ts';
import { readJsonBounded } from '../../../../base/main/read.ts';
import type { Services } from '../../../../base/main/services.ts';
import { MiB } from '../../../../base/sizes.ts';
import { CODEX_PACKAGE, npmPrefixOf, packageFolder, programPackage } from '../packages.ts';

/** Whether the Codex CLI is there, with its program where it came by npm. */
export function isCodexWhole({ fs, platform }: Pick<Services, 'fs' | 'platform'>): boolean {
  const prefix = npmPrefixOf(fs, cliPaths.CODEX_BIN);
  if (!prefix) return fs.existsSync(cliPaths.CODEX_BIN);
  const folder = packageFolder(prefix, CODEX_PACKAGE);
  const { optionalDependencies } = recordOf(readJsonBounded(fs, join(folder, 'package.json'), MiB));
  const [name] = programPackage(optionalDependencies, platform) ?? [];
  const places = [join(folder, 'node_modules'), join(prefix, 'lib/node_modules')];
  return !name || places.some((place) => fs.existsSync(join(place, name, 'package.json')));
}
