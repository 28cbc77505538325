// Pictures of the page and files of the data root, by the addresses that stand for them.
import { basename } from 'node:path';
import { pipeline } from 'node:stream';
import { attempt } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import type { Backups } from '../ports.ts';
import { refuse } from './failure.ts';
import type { Images } from './images.ts';
import type { Visit } from './requests.ts';
import { type Resources, typeOf } from './resources.ts';

const SHOWN = /^(image|audio|video)\//;
/** Where a browser fetches a backup: behind this stands its id. */
export const BACKUPS = '/backup/';

const A_YEAR = 31_536_000;
const NO_BACKUP = 'Copia no disponible: espera a que los datos dejen de cambiar y vuelve a exportar';

export function sendImage({ path, response }: Visit, images: Images): void {
  const id = path.slice('/blob/'.length);
  const image = images.get(id);
  if (!image) refuse(404, 'Imagen no disponible');
  response.setHeader('Cache-Control', `private, max-age=${A_YEAR}, immutable`);
  response.setHeader('Content-Type', image.type);
  response.setHeader('Content-Length', image.bytes.length);
  response.end(image.bytes);
}

/** The first and last byte that are asked for; nothing for a range that the file does not have. */
function rangeOf(text: string, size: number): [number, number] | undefined {
  const [, first = '', last = ''] = /^bytes=(\d+)-(\d*)$/.exec(text) ?? refuse(416, 'Invalid range');
  const [start, end] = [Number(first), last === '' ? size - 1 : Number(last)];
  return Number.isSafeInteger(start) && Number.isSafeInteger(end) && start <= end && end < size
    ? [start, end]
    : undefined;
}

interface Download {
  fd: number;
  size: number;
  name: string;
  type: string;
  /**
   * Names this very content: a browser whose line broke then asks for the rest alone, and one that has it all for none.
   */
  tag?: string;
}

function send(fs: FileSystem, { request, response }: Visit, { fd, size, name, type, tag }: Download): void {
  const { range, 'if-range': known = tag, 'if-none-match': had } = request.headers;
  if (tag && had === tag) {
    response.writeHead(304, { ETag: tag }).end();
    fs.closeSync(fd);
    return;
  }
  let [start, end] = [0, size - 1];
  if (range !== undefined && known === tag) {
    const asked = rangeOf(range, size);
    if (!asked) {
      response.setHeader('Content-Range', `bytes */${size}`);
      refuse(416, 'Invalid range');
    }
    [start, end] = asked;
    response.statusCode = 206;
    response.setHeader('Content-Range', `bytes ${start}-${end}/${size}`);
  }
  response.setHeader('Content-Type', type);
  response.setHeader('Content-Length', end - start + 1);
  response.setHeader('Accept-Ranges', 'bytes');
  if (tag) response.setHeader('ETag', tag);
  const way = SHOWN.test(type) ? 'inline' : 'attachment';
  response.setHeader('Content-Disposition', `${way}; filename*=UTF-8''${encodeURIComponent(name)}`);
  if (size === 0) {
    fs.closeSync(fd);
    response.end();
    return;
  }
  const stream = fs.createReadStream('', { fd, start, end });
  // An agent may cut the file meanwhile, and the browser would wait for the rest.
  stream.on('end', () => stream.bytesRead <= end - start && response.destroy());
  pipeline(stream, response, () => {});
}

/** Sends a file, and closes it in any case. */
function deliver(fs: FileSystem, visit: Visit, download: Download): void {
  try {
    send(fs, visit, download);
  } catch (failure) {
    fs.closeSync(download.fd);
    throw failure;
  }
}

export function sendResource(fs: FileSystem, visit: Visit, resources: Resources): void {
  const id = visit.path.slice('/resource/'.length);
  const { fd, status, file } = attempt(() => resources.open(id)) ?? refuse(404, 'Archivo no disponible');
  const { size, mtimeMs } = status;
  const type = typeOf(file);
  // A photo may take a slow line for minutes, and is shown again with every visit.
  const isKept = type.startsWith('image/');
  if (isKept) visit.response.setHeader('Cache-Control', 'private, no-cache');
  deliver(fs, visit, { fd, size, name: basename(file), type, ...(isKept && { tag: `"${size}-${mtimeMs}"` }) });
}

export function sendBackup(fs: FileSystem, visit: Visit, backups: Pick<Backups, 'open'>): void {
  const id = visit.path.slice(BACKUPS.length);
  const { fd, size, name, release } = backups.open(id) ?? refuse(409, NO_BACKUP);
  visit.response.on('close', release);
  deliver(fs, visit, { fd, size, name, type: 'application/gzip', tag: `"${id}"` });
}
