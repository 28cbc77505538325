// Applications as a Mac keeps them, how their publisher signs a release, and stand-ins for the system's tools.
import { type ChildProcess, type SpawnOptions, spawn, spawnSync } from 'node:child_process';
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { vi } from 'vitest';
import { attemptAsync } from '../src/base/answer.ts';
import { outputOf } from '../src/base/main/output.ts';
import type { Services } from '../src/base/main/services.ts';
import type { UpdateBase } from '../src/updates/main/parts.ts';
import { testContext } from './context.ts';
import { type Files, put } from './files.ts';
import { createWorld } from './world.ts';

export const BUNDLE_ID = 'example.telvano';

/** What the certificate of the publisher's builds consists of. */
export const LEAF = 'the certificate of Telvano';

export const LEAF_SHA1 = createHash('sha1').update(LEAF).digest('hex');

export interface BundleParts {
  id?: string;
  executable?: string;
  leaf?: string;
  /** Put into the bundle before it is sealed. */
  files?: Files;
}

/** Prints what a seal covers: every file of a bundle but the seal itself. */
const DIGEST = `digest() (
  cd "$1" && find . ! -type d ! -path './Contents/_CodeSignature/*' -print0 | LC_ALL=C sort -z |
    xargs -0 sha256sum | sha256sum
)`;

export function sealBundle(bundle: string, leaf = LEAF): void {
  const { stdout } = spawnSync('/bin/sh', ['-c', `${DIGEST}; digest "$1"`, 'sh', bundle], { encoding: 'utf8' });
  put(join(bundle, 'Contents/_CodeSignature'), { seal: stdout, leaf });
}

/** A whole signed bundle at this path, which is returned. */
export function putBundle(bundle: string, version: string, parts: BundleParts = {}): string {
  const { id = BUNDLE_ID, executable = 'Telvano', leaf, files = {} } = parts;
  const entries = Object.entries({
    CFBundleIdentifier: id,
    CFBundleShortVersionString: version,
    CFBundleExecutable: executable,
  }).map(([key, value]) => `<key>${key}</key><string>${value}</string>\n`);
  put(bundle, {
    'Contents/Info.plist': `<plist version="1.0"><dict>\n${entries.join('')}</dict></plist>\n`,
    [`Contents/MacOS/${executable}`]: `#!/bin/sh\necho ${version}\n`,
    'Contents/Resources/app/main.cjs': `// ${version}\n`,
    ...files,
  });
  chmodSync(join(bundle, 'Contents/MacOS', executable), 0o755);
  sealBundle(bundle, leaf);
  return bundle;
}

/** Packs the bundle by its own name. The stand-in for `ditto` unpacks it. */
export function archiveOf(bundle: string): Buffer {
  const { stdout } = spawnSync('tar', ['-cf', '-', '-C', dirname(bundle), basename(bundle)], { maxBuffer: 2 ** 30 });
  return stdout;
}

export function createPublisher() {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  return {
    key: publicKey.export({ type: 'spki', format: 'pem' }).toString().trim(),
    manifest(version: string, url: string, archive: Uint8Array) {
      const sha512 = createHash('sha512').update(archive).digest('base64');
      const sig = sign('sha256', Buffer.from(`${version}\n${url}\n${sha512}`), privateKey).toString('base64url');
      return { version, url, sha512, sig };
    },
  };
}

const STAND_INS = {
  plutil: `[ "$1 $3 $4 $5" = '-extract raw -o -' ] || exit 64
    value=$(sed -n "s|^<key>$2</key><string>\\(.*\\)</string>$|\\1|p; s|.*\\"$2\\":\\"\\([^\\"]*\\)\\".*|\\1|p" "$6")
    [ -n "$value" ] && printf '%s\\n' "$value"`,
  codesign: `${DIGEST}
    for app; do :; done
    signature=$app/Contents/_CodeSignature
    case "$1 $2" in
      '--verify --deep')
        [ "$(cat "$signature/seal")" = "$(digest "$app")" ] && exit
        echo "$app: a sealed resource is missing or invalid" >&2; exit 1 ;;
      '-d --extract-certificates='*) cp "$signature/leaf" "\${2#*=}0" ;;
      '-dv '*)
        sed -n 's|^<key>CFBundleIdentifier</key><string>\\(.*\\)</string>$|Identifier=\\1|p' "$app/Contents/Info.plist" >&2 ;;
      *) exit 64 ;;
    esac`,
  ditto: `[ "$1 $2" = '-x -k' ] && tar -xf "$3" -C "$4"`,
  launchctl: '',
  lsregister: '',
  open: '',
  // It fails, as on a disk that cannot exchange two names.
  osascript: 'exit 1',
  xattr: '',
};

type Tool = keyof typeof STAND_INS;

const TOOL_PATH = new RegExp(`/[\\w./]+/(${Object.keys(STAND_INS).join('|')})(?![\\w.])`, 'g');

/** Tools of macOS that this system lacks, in a folder of their own. Each notes how it was called. */
export function installMacTools(folder: string) {
  const log = join(folder, 'calls');
  mkdirSync(folder, { recursive: true });
  // Nothing here survives a power cut, and a flush takes a second on a busy machine.
  const redirect = (text: string) =>
    text.replace(TOOL_PATH, (_, tool) => join(folder, tool)).replaceAll('/bin/sync', ':');
  /** Makes one of them do something else. */
  const replace = (tool: Tool, script: string) =>
    writeFileSync(join(folder, tool), `#!/bin/sh\necho "${tool} $*" >> '${log}'\n${script}\n`, { mode: 0o755 });
  for (const [tool, script] of Object.entries(STAND_INS)) replace(tool as Tool, script);
  return {
    replace,
    /** A script in which their paths are those of the stand-ins. */
    redirect,
    /** Starts a stand-in for the tool, and any other program as it is: for `Services` and for `processes`. */
    spawn: ((program: string, ...rest: [string[], object]) =>
      spawn(redirect(program), ...rest)) as unknown as Services['spawn'],
    /** Such as "open -n /Applications/Telvano.app", in their order. */
    calls: () => (existsSync(log) ? readFileSync(log, 'utf8').split('\n').filter(Boolean) : []),
  };
}

/** An installed application with its publisher, and what each part of `updates` stands on. */
export function openInstalled({ version = '1.2.3', name = 'Telvano.app', services = {} as Partial<Services> } = {}) {
  const world = createWorld();
  const tools = installMacTools(join(world.folder, 'mac'));
  const publisher = createPublisher();
  const cur = putBundle(join(world.folder, "Ana's (1) + é", name), version);
  // The updater lies beside the built application, as in a bundle's resources.
  put(join(world.folder, 'updater'), {
    'zuv-updater.sh': tools.redirect(readFileSync('updater/zuv-updater.sh', 'utf8')),
  });
  const context = testContext({
    world,
    services: {
      platform: 'darwin',
      packaged: true,
      version,
      executable: join(cur, 'Contents/MacOS/Telvano'),
      spawn: tools.spawn,
      updates: {
        host: '127.0.0.1',
        key: publisher.key,
        bundleId: BUNDLE_ID,
        signingLeaf: LEAF_SHA1,
        downloadPage: 'https://telvano.invalid/',
        agentLabel: 'example.telvano.updater',
      },
      ...services,
    },
  });
  const spawnUntracked = vi.fn((program: string, args: string[], options: SpawnOptions = {}) =>
    tools.spawn(program, args, options).on('error', () => {}),
  );
  const ports = {
    processes: { spawnUntracked, killAllRuns: vi.fn(), liveProcs: new Set<ChildProcess>() },
    pressure: { presionMemoria: vi.fn(() => 1 as const) },
    isPageHung: vi.fn(() => false),
    _kbDirAlDia: vi.fn(async () => true),
    keepWork: vi.fn(async () => true),
    noteLeaving: vi.fn(),
  };
  const base: UpdateBase = {
    context,
    ports,
    state: { _pendingUpdate: null, _updating: false, _swapStaged: false, _swapStagedAt: 0, _swapHelperPid: 0 },
    runTool: (program, args, timeoutMs) =>
      attemptAsync(() => outputOf(context.services.clock, spawnUntracked(program, args), { timeoutMs })),
  };
  return { world, tools, publisher, cur, context, ports, base };
}
