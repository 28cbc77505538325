// Attachments on their way through the engine: as text on the socket, as bytes here, and at last as a file that the web
// server, another user of the system, has to show.
import { attemptAsync, codeOf, messageOf } from '../../../base/answer.ts';
import { isRecord, recordOf } from '../../../base/json.ts';
import type { FileSystem } from '../../../base/main/services.ts';

const READABLE = 0o644;
const SAVED = /\/\.zuv\/attachments\/[^/]+$/;

function bytesOf(base64: string): Uint8Array {
  const text = base64.replace(/[\t\n\f\r ]+/g, '');
  const bare = text.length % 4 === 0 ? text.replace(/={1,2}$/, '') : text;
  if (bare.length % 4 === 1 || /[^A-Za-z0-9+/]/.test(bare)) throw new Error('adjunto ilegible');
  return Buffer.from(bare, 'base64');
}

/** The arguments of a call as the handler of `ch` expects them. */
export function withBytes(ch: string, args: unknown[]): unknown[] {
  const { name, data } = recordOf(args[0]);
  if (ch !== 'attach:save' || !isRecord(data) || typeof data.b64 !== 'string') return args;
  return [{ name, data: bytesOf(data.b64) }, ...args.slice(1)];
}

/** Lets the web server read what `ch` has just saved. Answers why it cannot, else nothing. */
export async function openToWeb(
  fs: FileSystem,
  ch: string,
  source: unknown,
  value: unknown,
): Promise<string | undefined> {
  const { path } = recordOf(value);
  if (ch !== 'attach:save' && ch !== 'attach:from-path') return undefined;
  if (typeof path !== 'string' || !SAVED.test(path) || path === source) return undefined;
  try {
    await fs.promises.chmod(path, READABLE);
    return undefined;
  } catch (failure) {
    // Without the file, the paste can be repeated.
    if (ch === 'attach:save') await attemptAsync(() => fs.promises.rm(path, { force: true }));
    return `no se pudo dejar el adjunto legible para la web: ${codeOf(failure) ?? messageOf(failure)}`;
  }
}
