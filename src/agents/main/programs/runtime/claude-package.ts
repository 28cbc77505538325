// npm installs the Claude CLI here without running its install script, which would put the program for this computer
// in the place of a stand-in.
import { join } from 'node:path';
import { cliPaths } from '../../../../accounts/main/cli-paths.ts';
import { attempt } from '../../../../base/answer.ts';
import { randomHex } from '../../../../base/ids.ts';
import { type Fields, recordOf } from '../../../../base/json.ts';
import { readJsonBounded } from '../../../../base/main/read.ts';
import type { FileSystem, Services } from '../../../../base/main/services.ts';
import { isBelow } from '../../../../base/paths.ts';
import { MiB } from '../../../../base/sizes.ts';
import { npmPrefixOf } from '../packages.ts';
import { architecture } from './node-release.ts';

const MACH_O = [0xcffaedfe, 0xcafebabe];
const ELF_64_LITTLE_ENDIAN = Buffer.from([0x7f, 0x45, 0x4c, 0x46, 2, 1]);
const ELF_MACHINES: Record<string, number> = { x64: 62, arm64: 183 };

function headOf(fs: FileSystem, file: string, length: number): Buffer {
  const fd = fs.openSync(file, 'r');
  try {
    const head = Buffer.alloc(length);
    if (fs.readSync(fd, head, 0, length, 0) < length) throw new Error(`${file} is too short for a program`);
    return head;
  } finally {
    fs.closeSync(fd);
  }
}

function isNative(fs: FileSystem, file: string, arch: string, platform: NodeJS.Platform): boolean {
  const test = () => {
    if (!(fs.statSync(file).mode & 0o111)) return false;
    if (platform === 'darwin') return MACH_O.includes(headOf(fs, file, 8).readUInt32BE(0));
    const head = headOf(fs, file, 20);
    const isElf = head.subarray(0, ELF_64_LITTLE_ENDIAN.length).equals(ELF_64_LITTLE_ENDIAN);
    return isElf && head.readUInt16LE(18) === ELF_MACHINES[arch];
  };
  return attempt(test) ?? false;
}

/** Whether the Claude CLI below `runtime` can run, once it has been put right. Never throws. */
export function prepareClaude(
  fs: FileSystem,
  runtime: string,
  arch = architecture(),
  platform: NodeJS.Platform = process.platform,
): boolean {
  const modules = join(runtime, 'lib/node_modules');
  const main = join(modules, '@anthropic-ai/claude-code');
  const launcher = join(runtime, 'bin/claude');
  const program = join(main, 'bin/claude.exe');
  const runs = (file: string) => isNative(fs, file, arch, platform);
  const manifestOf = (folder: string): Fields => recordOf(readJsonBounded(fs, join(folder, 'package.json'), MiB));

  const { bin, version, optionalDependencies } = manifestOf(main);
  if (!version) return false;
  if (recordOf(bin).claude !== 'bin/claude.exe') return fs.existsSync(launcher);
  // An installation that was cut short can lack the launcher alone.
  if (runs(program)) return runs(launcher);

  const name = `@anthropic-ai/claude-code-${platform === 'darwin' ? 'darwin' : 'linux'}-${arch}`;
  const native = [join(main, 'node_modules', name), join(modules, name)].find(
    (folder) => manifestOf(folder).version === version,
  );
  if (!native || recordOf(optionalDependencies)[name] !== version || !runs(join(native, 'claude'))) return false;
  const draft = `${program}.${randomHex(8)}.tmp`;
  const isPlaced = attempt(() => {
    try {
      fs.linkSync(join(native, 'claude'), draft);
      fs.renameSync(draft, program);
    } finally {
      // Renaming one name of a file over another of the same file leaves both.
      fs.rmSync(draft, { force: true });
    }
    return true;
  });
  return isPlaced === true && runs(launcher);
}

/** Whether the Claude CLI is there, with its program where the private runtime's npm brought it. */
export function isClaudeWhole({ fs, platform }: Pick<Services, 'fs' | 'platform'>): boolean {
  const { CLAUDE_BIN, RUNTIME_DIR } = cliPaths;
  if (!fs.existsSync(CLAUDE_BIN)) return false;
  const prefix = isBelow(CLAUDE_BIN, RUNTIME_DIR) ? npmPrefixOf(fs, CLAUDE_BIN) : undefined;
  return !prefix || prepareClaude(fs, prefix, undefined, platform);
}
