// Pictures of the page and files of the data root, by the addresses that stand for them.
import { basename } from 'node:path';
import { pipeline } from 'node:stream';
import { attempt } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { refuse } from './failure.ts';
import type { Images } from './images.ts';
import type { Visit } from './requests.ts';
import { type OpenResource, type Resources, typeOf } from './resources.ts';

const SHOWN = /^(image|audio|video)\//;
const A_YEAR = 31_536_000;

export function sendImage({ path, response }: Visit, images: Images): void {
  const id = path.slice('/blob/'.length);
  const image = images.get(id);
  if (!image) refuse(404, 'Imagen no disponible');
  response.setHeader('Cache-Control', `private, max-age=${A_YEAR}, immutable`);
  response.setHeader('Content-Type', image.type);
  response.setHeader('Content-Length', image.bytes.length);
  response.end(image.bytes);
}

/** First and last byte; nothing for a range that the file does not have. */
function rangeOf(text: string, size: number): [number, number] | undefined {
  const [, first = '', last = ''] = /^bytes=(\d+)-(\d*)$/.exec(text) ?? refuse(416, 'Invalid range');
  const [start, end] = [Number(first), last === '' ? size - 1 : Number(last)];
  return Number.isSafeInteger(start) && Number.isSafeInteger(end) && start <= end && end < size
    ? [start, end]
    : undefined;
}

function send(fs: FileSystem, { request, response }: Visit, { fd, status: { size }, file }: OpenResource): void {
  const { range } = request.headers;
  let [start, end] = [0, size - 1];
  if (range !== undefined) {
    const asked = rangeOf(range, size);
    if (!asked) {
      response.setHeader('Content-Range', `bytes */${size}`);
      refuse(416, 'Invalid range');
    }
    [start, end] = asked;
    response.statusCode = 206;
    response.setHeader('Content-Range', `bytes ${start}-${end}/${size}`);
  }
  const type = typeOf(file);
  response.setHeader('Content-Type', type);
  response.setHeader('Content-Length', end - start + 1);
  response.setHeader('Accept-Ranges', 'bytes');
  if (!SHOWN.test(type)) {
    response.setHeader('Content-Disposition', `attachment; filename*=UTF-8''${encodeURIComponent(basename(file))}`);
  }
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

export function sendResource(fs: FileSystem, visit: Visit, resources: Resources): void {
  const id = visit.path.slice('/resource/'.length);
  const resource = attempt(() => resources.open(id)) ?? refuse(404, 'Archivo no disponible');
  try {
    send(fs, visit, resource);
  } catch (failure) {
    fs.closeSync(resource.fd);
    throw failure;
  }
}
