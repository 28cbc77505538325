import { decode } from '../values.ts';
import { Mark, type Request } from '../wire.ts';

/** Joins the pieces that a document posts. Answers the request that a piece completes. */
export function createInbox(): (mark: string | undefined, data: string) => Request | undefined {
  let text = '';
  let blobs: Uint8Array[] = [];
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
      text += Buffer.from(data, 'base64').toString();
    } else {
      const encoded = { text: text + data, blobs };
      [text, blobs, filling] = ['', [], Buffer.alloc(0)];
      return decode(encoded) as Request;
    }
    return undefined;
  };
}
