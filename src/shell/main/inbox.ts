import { decode } from '../values.ts';
import { Mark, type Request } from '../wire.ts';

const textOf = (base64: string) => Buffer.from(base64, 'base64').toString();

/** Joins the pieces that a document posts. Answers the request that a piece completes. */
export function createInbox(): (mark: string | undefined, data: string) => Request | undefined {
  let text = '';
  let blobs: Uint8Array[] = [];
  let runs: unknown[] = [];
  let filling = Buffer.alloc(0);
  let filled = 0;

  return (mark, data) => {
    if (mark === Mark.blobSize) {
      const blob = new Uint8Array(Number(data));
      blobs.push(blob);
      [filling, filled] = [Buffer.from(blob.buffer), 0];
    } else if (mark === Mark.blobData) {
      filled += filling.write(data, filled, 'base64');
    } else if (mark === Mark.more) {
      text += textOf(data);
    } else if (mark === Mark.endOfRun) {
      runs.push(decode({ text: text + textOf(data), blobs }, runs));
      text = '';
    } else {
      const [encoded, earlier] = [{ text: text + data, blobs }, runs];
      [text, blobs, runs, filling] = ['', [], [], Buffer.alloc(0)];
      return decode(encoded, earlier) as Request;
    }
    return undefined;
  };
}
