// Brings the private Node.js. Nothing of it gets a name under which it could be run before all of it was verified.
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { runtimeBinFolder, runtimeFolder } from '../../../../accounts/main/cli-search.ts';
import type { StageListener } from '../../../../accounts/main/ports.ts';
import { attempt, messageOf } from '../../../../base/answer.ts';
import { sha256OfFile } from '../../../../base/main/hash.ts';
import { answerTo } from '../../../../base/main/https.ts';
import { outputOf } from '../../../../base/main/output.ts';
import type { Services } from '../../../../base/main/services.ts';
import { PRIVATE, PRIVATE_FOLDER } from '../../../../base/main/write.ts';
import { APP_NAME } from '../../../../base/product.ts';
import { MiB } from '../../../../base/sizes.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import { waits } from '../../../waits.ts';
import type { ProgramsPorts } from '../ports.ts';
import { archiveName, nodeRelease, pinnedDigest } from './node-release.ts';
import { hasSafeFolders, isPinnedNode } from './trusted-node.ts';

/**
 * Thrown before the download when there is no pinned digest or a folder fails its check, and after
 * unpacking when `bin/node` fails its own.
 */
export const UNPINNED = 'Downloaded Node runtime failed pinned verification';

const refused = (status: number | undefined, url: string) => new Error(`HTTP ${status} for ${url}`);

/** Downloads a file. Gives up when no byte has come for a minute. */
async function download({ clock, fs, openHttps }: Services, url: string, file: string): Promise<void> {
  const silence = new AbortController();
  let cancel = () => {};
  // Every chunk drops the running timer and starts a new one, so the limit is on the gap between
  // bytes and a slow download may take as long as it needs.
  function listen(): void {
    cancel();
    cancel = clock.after(waits.downloadSilence, () => silence.abort(new Error('download timeout')));
  }
  listen();
  try {
    const response = await answerTo(await openHttps(new URL(url), { signal: silence.signal }));
    if (response.statusCode !== 200) {
      // Nobody reads this body, and left open it would hold the connection.
      response.destroy();
      throw refused(response.statusCode, url);
    }
    // Attached in the same tick as the pipeline: a stream begins to flow only later, so no chunk
    // passes before the file is connected.
    response.on('data', listen);
    await pipeline(response, fs.createWriteStream(file, { mode: PRIVATE }));
  } catch (failure) {
    // An aborted stream can fail with a general abort error; the reason says that it was the
    // timeout.
    throw silence.signal.aborted ? silence.signal.reason : failure;
  } finally {
    cancel();
  }
}

async function publishedDigest({ https }: Services, url: string, archive: string): Promise<string | undefined> {
  const { status, body } = await https({ url, timeoutMs: waits.downloadSilence, maxBytes: 4 * MiB });
  if (status !== 200) throw refused(status, url);
  // A line holds the digest, spaces and the file name: `ab12  x.tar.gz` gives `ab12` for
  // `x.tar.gz`. No such line gives undefined, which the caller takes as a failed verification.
  const line = body
    .toString('utf8')
    .split('\n')
    .find((entry) => entry.trimEnd().endsWith(archive));
  return line?.trim().split(/\s+/)[0];
}

async function digestOf({ fs }: Services, path: string): Promise<string | undefined> {
  const file = await fs.promises.open(path, 'r');
  try {
    return await sha256OfFile(fs, file.fd, (await file.stat()).size);
  } finally {
    await file.close();
  }
}

/**
 * Rejects at the first step that fails. Until the new copy has passed its checks, an earlier one
 * in `home` and the links to it stay as they were.
 */
export async function installNode(
  context: MainContext,
  { processes }: Pick<ProgramsPorts, 'processes'>,
  onStage: StageListener,
): Promise<void> {
  const { services } = context;
  const { fs, clock, endpoints } = services;
  // Fifty megabytes at every start would be for nothing.
  if (!pinnedDigest(services) || !hasSafeFolders(context)) throw new Error(UNPINNED);
  const name = archiveName(services);
  const home = join(runtimeFolder(context), name);
  const archive = `${home}.tar.gz`;
  // Inside the same folder as `home`, so the later rename stays on one file system.
  const unpacked = `${home}.partial`;
  // With `force` a missing path is no error, so this also serves for files that were never made.
  const discard = (path: string) => fs.promises.rm(path, { recursive: true, force: true });
  const release = `${endpoints.nodeReleases}/dist/${nodeRelease.NODE_BOOT_VER}`;

  async function unpack(): Promise<void> {
    // What an earlier run left would make `mkdirSync` throw, or mix with the new files.
    await discard(unpacked);
    fs.mkdirSync(unpacked, { mode: PRIVATE_FOLDER });
    // For root, tar would otherwise keep the owner and the modes that the archive names.
    const args = ['-xzf', archive, '--no-same-owner', '--no-same-permissions', '-C', unpacked];
    const { code } = await outputOf(clock, processes.spawnUntracked('/usr/bin/tar', args, { stdio: 'ignore' }));
    if (code !== 0) throw new Error('unpack failed');
  }

  /** Downloads the archive, and answers the digest that it must have. Without one it is not begun. */
  async function fetchArchive(): Promise<string | undefined> {
    try {
      const digest = await publishedDigest(services, `${release}/SHASUMS256.txt`, `${name}.tar.gz`);
      if (digest) await download(services, `${release}/${name}.tar.gz`, archive);
      return digest;
    } catch (failure) {
      const advice = 'Comprueba que hay sitio en el disco, y tu conexión';
      throw new Error(`No se pudo descargar el motor de ${APP_NAME}. ${advice}: ${messageOf(failure)}`);
    }
  }

  try {
    onStage('Preparando Telvano (solo una vez): descargando su motor…');
    const expected = await fetchArchive();
    // Without an expected digest nothing was downloaded, so the test stops before it opens the
    // archive.
    if (!expected || (await digestOf(services, archive)) !== expected)
      throw new Error('Runtime download failed verification — check your connection and try again.');
    onStage('Preparando Telvano: descomprimiendo el motor…');
    await unpack();
    const root = join(unpacked, name);
    if (!(await isPinnedNode(services, join(root, 'bin/node')))) throw new Error(UNPINNED);
    // A folder cannot be renamed over one that has content.
    await discard(home);
    fs.renameSync(root, home);
  } finally {
    await Promise.all([discard(archive), discard(unpacked)]);
  }
  // `node` last: once it is there, none of them is installed again.
  for (const program of ['npx', 'npm', 'node']) {
    const link = join(runtimeBinFolder(context), program);
    // A link cannot be made over an existing name. A missing one is fine here; one that cannot be
    // removed makes the next line throw.
    attempt(() => fs.unlinkSync(link));
    fs.symlinkSync(join(home, 'bin', program), link);
  }
}
