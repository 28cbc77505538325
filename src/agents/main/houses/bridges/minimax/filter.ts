// The stream of events from MiniMax to the CLI: byte for byte, except that an error, or an event that carries the
// turn's key, is replaced by one of our own.
import { Transform, type TransformCallback } from 'node:stream';
import { parseJson } from '../../../../../base/json.ts';
import { MiB } from '../../../../../base/sizes.ts';
import { errorEnvelope } from '../envelope.ts';
import { esErrorJSON, tipoDe } from './envelope.ts';
import { lleva, mayHide } from './key-echo.ts';

/** The most bytes of one event, with all its line ends. */
export const EVENTO_MAX = MiB;

/** Finds whatever `esErrorJSON` looks for, unless it is escaped. */
const MAY_BE_ERROR = /error|base_resp/;
const [LF, CR] = [0x0a, 0x0d];
const BYTE_ORDER_MARK = Buffer.from([0xef, 0xbb, 0xbf]);

function replacement(data: unknown): Buffer {
  const type = tipoDe(data);
  return Buffer.from(`event: error\ndata: ${errorEnvelope(type, `MiniMax stream error (${type})`)}\n\n`);
}

export function filtroSSE(key: string): Transform {
  /** The pieces of a line whose end has not come yet. */
  let line: Buffer[] = [];
  /** The lines of the event whose blank line has not come yet, with their ends. */
  let event: Buffer[] = [];
  let size = 0;
  let data: string[] = [];
  let name = '';
  let isFirstLine = true;
  /** The last byte was a CR. An LF that comes now still belongs to it: to the pending event, or to one that is gone. */
  let afterCr: 'pending' | 'relayed' | 'replaced' | undefined;

  function readField(bytes: Buffer): void {
    const text = bytes.toString();
    const colon = text.indexOf(':');
    const field = colon === -1 ? text : text.slice(0, colon);
    if (field !== 'event' && field !== 'data') return;
    const value = colon === -1 ? '' : text.slice(colon + 1).replace(/^ /, '');
    if (field === 'event') name = value;
    else data.push(value);
  }

  /** Events that have not gone on yet. What came together goes on together: a single event is small. */
  let out: Buffer[] = [];

  function judge(): 'relayed' | 'replaced' {
    const raw = Buffer.concat(event);
    const text = data.join('\n');
    const parsed = parseJson(text);
    const isWithheld = name === 'error' || esErrorJSON(parsed) || lleva(key, raw, text);
    out.push(isWithheld ? replacement(parsed) : raw);
    event = [];
    data = [];
    name = '';
    size = 0;
    return isWithheld ? 'replaced' : 'relayed';
  }

  /** Ends a line; `terminator` is empty at the end of the stream. */
  function endLine(terminator: Buffer): void {
    const whole = line.length === 1 ? (line[0] as Buffer) : Buffer.concat(line);
    line = [];
    const isMarked = isFirstLine && whole.subarray(0, 3).equals(BYTE_ORDER_MARK);
    isFirstLine = false;
    const bytes = isMarked ? whole.subarray(3) : whole;
    const endsEvent = bytes.length === 0 && terminator.length > 0;
    event.push(whole, terminator);
    if (!endsEvent) readField(bytes);
    const outcome = endsEvent ? judge() : 'pending';
    afterCr = terminator[0] === CR && terminator.length === 1 ? outcome : undefined;
  }

  /** How much of the chunk is whole events in which nothing can be amiss. They need not be taken apart. */
  function plainEvents(chunk: Buffer): number {
    const isBetweenEvents = !isFirstLine && !afterCr && line.length === 0 && event.length === 0;
    if (!isBetweenEvents || chunk.length > EVENTO_MAX || chunk.includes(CR)) return 0;
    const end = chunk.lastIndexOf('\n\n') + 2;
    if (end < 2 || chunk.includes(key)) return 0;
    const text = chunk.toString('latin1', 0, end);
    return MAY_BE_ERROR.test(text) || mayHide(key, text) ? 0 : end;
  }

  function take(chunk: Buffer): void {
    let from = plainEvents(chunk);
    if (from > 0) out.push(chunk.subarray(0, from));
    if (afterCr && chunk[0] === LF) {
      if (afterCr === 'pending') {
        event.push(chunk.subarray(0, 1));
        size++;
      } else if (afterCr === 'relayed') out.push(chunk.subarray(0, 1));
      from = 1;
    }
    if (chunk.length > 0) afterCr = undefined;
    let lf = chunk.indexOf(LF, from);
    while (from < chunk.length) {
      if (lf !== -1 && lf < from) lf = chunk.indexOf(LF, from);
      const cr = chunk.subarray(from, lf === -1 ? chunk.length : lf).indexOf(CR);
      const end = cr === -1 ? lf : from + cr;
      const next = end === -1 ? chunk.length : end + (chunk[end] === CR && chunk[end + 1] === LF ? 2 : 1);
      size += next - from;
      if (size > EVENTO_MAX) throw new Error('SSE event too large');
      line.push(chunk.subarray(from, end === -1 ? next : end));
      if (end !== -1) endLine(chunk.subarray(end, next));
      from = next;
    }
    if (size > EVENTO_MAX) throw new Error('SSE event too large');
  }

  function guarded(work: () => void, done: TransformCallback): void {
    try {
      work();
      const judged = Buffer.concat(out);
      out = [];
      done(null, judged);
    } catch (failure) {
      done(failure as Error);
    }
  }

  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      guarded(() => take(chunk), done);
    },
    flush(done) {
      guarded(() => {
        if (line.length > 0) endLine(Buffer.alloc(0));
        if (event.length > 0) judge();
      }, done);
    },
  });
}
