// A bundle counts only as our own signed one. No test follows a link, so none can stand for what it should prove.
import { createHash } from 'node:crypto';
import { dirname, join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { waits } from '../../waits.ts';
import type { Bundles, RunTool, UpdateBase } from '../parts.ts';
import { isKnownBundle, runningBundle } from '../places.ts';

/**
 * isOurs compares CFBundleExecutable with these names exactly, capitals included.
 */
const PROGRAMS = ['Telvano', 'ZUV'];

/**
 * Each entry must be in lower case, since isOnlyUntrusted lowers the diagnosis before it looks for
 * them.
 */
const BROKEN = [
  'modified',
  'invalid signature',
  'not signed at all',
  'unsealed',
  'no signature',
  'sealed resource',
  'missing resource',
  'resource envelope',
  'code object is not signed',
  'is missing or invalid',
];

/** Whether the seal holds, and only its certificate is unknown to this computer: ours is in no list of trusted ones. */
function isOnlyUntrusted(diagnosis: string): boolean {
  const told = diagnosis.toLowerCase();
  const isUntrusted = told.includes('not trusted') || told.includes('cssmerr_tp_not_trusted');
  // One sign of damage outweighs the missing trust: "CSSMERR_TP_NOT_TRUSTED a sealed resource is
  // missing or invalid" passes the first test, yet contains "sealed resource" and gives false.
  return isUntrusted && !BROKEN.some((sign) => told.includes(sign));
}

/** What a bundle says of itself. */
export async function plistValue(runTool: RunTool, bundle: string, key: string): Promise<string | undefined> {
  const plist = join(bundle, 'Contents', 'Info.plist');
  // Without `-o -`, plutil would write the extracted value over the plist itself, and so break the
  // seal.
  const read = await runTool('/usr/bin/plutil', ['-extract', key, 'raw', '-o', '-', plist], waits.reading);
  return read?.code === 0 ? read.stdout.text.trim() : undefined;
}

export function createBundles({ context, runTool }: Pick<UpdateBase, 'context' | 'runTool'>): Bundles {
  const { services } = context;
  const { fs, updates, folders } = services;

  const isRealFolder = (path: string) => attempt(() => fs.lstatSync(path).isDirectory()) === true;
  // lstat describes the link and not its target, so a link gives undefined here just as a missing
  // file does.
  const statusOfFile = (path: string) => {
    const status = attempt(() => fs.lstatSync(path));
    return status?.isFile() ? status : undefined;
  };

  async function embeddedCodesignLeafSha1(bundle: string): Promise<string> {
    // Each call gets a folder of its own, so certificates of two bundles examined at once cannot
    // mix.
    const folder = await attemptAsync(() => fs.promises.mkdtemp(join(folders.temp, 'zuv-codesign-leaf-')));
    if (!folder) return '';
    const prefix = join(folder, 'leaf');
    const read = await runTool('/usr/bin/codesign', ['-d', `--extract-certificates=${prefix}`, bundle], waits.seal);
    // codesign appends a number to the prefix for each certificate, beginning with the leaf at 0.
    const leaf = read?.code === 0 ? await attemptAsync(() => fs.promises.readFile(`${prefix}0`)) : undefined;
    await attemptAsync(() => fs.promises.rm(folder, { recursive: true, force: true }));
    return leaf ? createHash('sha1').update(leaf).digest('hex') : '';
  }

  async function isSealed(bundle: string): Promise<boolean> {
    const seal = await runTool('/usr/bin/codesign', ['--verify', '--deep', bundle], waits.seal);
    // A tool that gave no answer counts as a broken seal; code 0 settles it without a look at the
    // certificate.
    if (!seal || seal.code === 0) return seal !== undefined;
    if (!isOnlyUntrusted(`${seal.stderr.text}\n${seal.stdout.text}`)) return false;
    // A failed reading of the leaf gives an empty string, which would equal a leaf that is not
    // configured. Hence the first test.
    return updates.signingLeaf !== '' && (await embeddedCodesignLeafSha1(bundle)) === updates.signingLeaf;
  }

  async function hasOurIdentity(bundle: string): Promise<boolean> {
    const shown = await runTool('/usr/bin/codesign', ['-dv', bundle], waits.reading);
    // Each piece after the first starts with what follows the identifier. For example.telvano, the
    // output "Identifier=example.telvanos" leaves "s", a word character, and is refused.
    const [, ...afterIt] = `${shown?.stdout.text}${shown?.stderr.text}`.split(`Identifier=${updates.bundleId}`);
    return afterIt.some((rest) => !/^\w/.test(rest));
  }

  // The tests of plain files come first and the slow run over the whole seal near the end, so most
  // misfits cost little.
  async function isOurs(bundle: string, version: string): Promise<boolean> {
    const contents = join(bundle, 'Contents');
    const read = (key: string) => plistValue(runTool, bundle, key);
    if (!updates.bundleId || !isRealFolder(bundle) || !isRealFolder(contents)) return false;
    if (!statusOfFile(join(contents, 'Info.plist'))) return false;
    if ((await read('CFBundleIdentifier')) !== updates.bundleId) return false;
    if ((await read('CFBundleShortVersionString')) !== version) return false;
    const program = await read('CFBundleExecutable');
    if (!isRealFolder(join(contents, 'MacOS')) || !program || !PROGRAMS.includes(program)) return false;
    // Any one execute bit is enough: 0o755 leaves 0o111, while 0o644 leaves 0. A missing program
    // or a link counts as mode 0.
    const mode = statusOfFile(join(contents, 'MacOS', program))?.mode ?? 0;
    return (mode & 0o111) !== 0 && (await isSealed(bundle)) && hasOurIdentity(bundle);
  }

  return {
    appBundlePath() {
      const bundle = runningBundle(services);
      return isKnownBundle(bundle) && isRealFolder(bundle) ? bundle : '';
    },
    bundleWritable: (cur) =>
      attempt(() => {
        // The parent folder is asked, because replacing a bundle changes the entries of the folder
        // that holds it.
        fs.accessSync(dirname(cur), fs.constants.W_OK);
        return true;
      }) === true,
    versionOf: async (bundle) => (await plistValue(runTool, bundle, 'CFBundleShortVersionString')) ?? '',
    validateBundle: async (appPath, expectVersion) =>
      (await attemptAsync(() => isOurs(appPath, expectVersion))) === true,
  };
}
