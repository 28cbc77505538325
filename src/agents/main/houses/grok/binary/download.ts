// What comes from Grok's vendor: the number of the stable version, and the program itself.
import type { IncomingMessage } from 'node:http';
import { attempt } from '../../../../../base/answer.ts';
import { answerTo } from '../../../../../base/main/https.ts';
import { PRIVATE } from '../../../../../base/main/write.ts';
import { MiB } from '../../../../../base/sizes.ts';
import { waits } from '../../../../waits.ts';
import type { GrokPorts } from '../parts.ts';
import { publishedVersion } from './versions.ts';

/**
 * Fetches short texts whole into memory and streams the program to disk. For the program,
 * redirects are followed by hand so that each address is checked first, and the final response
 * goes to `save`. One abort controller joins the steps: timers abort it, the requests carry its
 * signal, and its reason becomes the error. Comparing the file with its published digest is left
 * to the caller.
 */
type Services = GrokPorts['services'];

export const DOWNLOAD_MAX = 300 * MiB;
const TEXT_MAX = 4 * MiB;
const REDIRECTS = [301, 302, 303, 307, 308];
const REDIRECTS_MAX = 3;
/** How often a download looks whether anybody still waits for it. A vendor that fell silent must not hold up the next. */
const STOP_LOOK = 1_000;
const MIRROR_FOLDER = '/grok-build-public-artifacts/';

export const vendorFolder = ({ xaiWeb }: Services['endpoints']) => `${xaiWeb}/cli`;
export const mirrorFolder = ({ xaiMirror }: Services['endpoints']) => `${xaiMirror}${MIRROR_FOLDER}cli`;

/**
 * The vendor's host also admits its subdomains. With a web host of example.com, cdn.example.com
 * passes and notexample.com does not, because of the leading dot. The mirror must match its host
 * exactly, and its folder too.
 */
function isVendor({ xaiWeb, xaiMirror }: Services['endpoints'], { protocol, host, pathname }: URL): boolean {
  const [web, mirror] = [new URL(xaiWeb), new URL(xaiMirror)];
  if (protocol === web.protocol && (host === web.host || host.endsWith(`.${web.host}`))) return true;
  return protocol === mirror.protocol && host === mirror.host && pathname.startsWith(MIRROR_FOLDER);
}

const ask = ({ https }: Services, url: string) => https({ url, timeoutMs: waits.grokText, maxBytes: TEXT_MAX });

export async function downloadText(services: Services, url: string): Promise<Buffer> {
  const { status, body } = await ask(services, url);
  if (status !== 200) throw new Error(`Grok download failed: HTTP ${status}`);
  return body;
}

export async function _leeEstable(services: Services, folder: string): Promise<string> {
  const version = publishedVersion((await downloadText(services, `${folder}/stable`)).toString());
  if (!version) throw new Error('Invalid Grok stable version');
  return version;
}

/** The SHA-256 that the vendor may put beside a program; undefined when there is none. */
export async function publishedDigest(services: Services, url: string): Promise<string | undefined> {
  const { status, body } = await ask(services, `${url}.sha256`);
  // A failing server must not pass for a vendor that publishes no digest, so it throws. Other
  // answers, such as a 404 or a text that does not begin with 64 hex digits, give undefined.
  if (status >= 500) throw new Error(`Grok download failed: HTTP ${status}`);
  return status === 200 ? /^\s*([0-9a-f]{64})\b/i.exec(body.toString())?.[1]?.toLowerCase() : undefined;
}

/** Saves the download in a new private file, which is gone again after a failure. */
async function save(
  { fs }: Services,
  response: IncomingMessage,
  file: string,
  { maxBytes, isUnwanted, signal }: { maxBytes: number; isUnwanted(): boolean; signal: AbortSignal },
): Promise<void> {
  const { O_WRONLY, O_CREAT, O_EXCL, O_NOFOLLOW } = fs.constants;
  // O_EXCL refuses a name that exists. The open stays outside the `try`, so that this refusal does
  // not delete a file that was already there.
  const handle = await fs.promises.open(file, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, PRIVATE);
  try {
    let size = 0;
    for await (const chunk of response as AsyncIterable<Buffer>) {
      size += chunk.length;
      // Checked before the write, so the file never grows beyond `maxBytes`.
      if (size > maxBytes) throw new Error('Grok download too large');
      if (isUnwanted()) throw new Error('Grok download stopped');
      // A write may take only part of a chunk: if 4 of 10 bytes are written, the next one starts
      // at byte 4.
      for (let done = 0; done < chunk.length; ) {
        const { bytesWritten } = await handle.write(chunk, done);
        if (bytesWritten === 0) throw new Error('Grok download write stalled');
        done += bytesWritten;
      }
    }
    // A request that is torn down may end its answer early, and as if it were whole.
    signal.throwIfAborted();
    if (size === 0) throw new Error('Empty Grok download');
    await handle.sync();
  } catch (failure) {
    attempt(() => fs.rmSync(file, { force: true }));
    throw failure;
  } finally {
    await handle.close();
  }
}

export async function descargaBinario(
  services: Services,
  url: string,
  file: string,
  maxBytes = DOWNLOAD_MAX,
  isUnwanted = () => false,
): Promise<void> {
  const limit = new AbortController();
  const { signal } = limit;
  const { clock } = services;
  const cancel = clock.after(waits.grokDownload, () => limit.abort(new Error('Grok download took too long')));
  const stopLooking = clock.every(STOP_LOOK, () => isUnwanted() && limit.abort());

  async function open(address: URL | undefined, redirects: number): Promise<IncomingMessage> {
    if (!address) throw new Error('Invalid Grok download URL');
    if (!isVendor(services.endpoints, address)) throw new Error('Grok download redirected to an untrusted host');
    const request = await services.openHttps(address, { signal });
    // The timeout of a request only reports silence and does not end it, hence the abort.
    request.setTimeout(waits.grokSilence, () => limit.abort(new Error('Grok download timed out')));
    const response = await answerTo(request);
    const { statusCode = 0, headers } = response;
    if (statusCode === 200) return response;
    response.destroy();
    const { location } = headers;
    if (!location || !REDIRECTS.includes(statusCode)) throw new Error(`Grok download failed: HTTP ${statusCode}`);
    // The first address counts as 0, so three redirects are followed and a fourth one throws.
    if (redirects === REDIRECTS_MAX) throw new Error('Too many Grok download redirects');
    // A relative location is resolved against the current address.
    return open(
      attempt(() => new URL(location, address)),
      redirects + 1,
    );
  }

  try {
    const address = attempt(() => new URL(url));
    // The file is created only after a 200 answer, so a refused request leaves nothing on disk.
    await save(services, await open(address, 0), file, { maxBytes, isUnwanted, signal });
  } catch (failure) {
    // An abort surfaces as some stream or request error, so its own reason is thrown instead.
    throw signal.aborted ? signal.reason : failure;
  } finally {
    cancel();
    stopLooking();
  }
}
