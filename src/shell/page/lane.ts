/*
 * Reads a value that arrives as a file chosen in an input and hands it to `use`. The file must be
 * in `input` before `read` is called. Built-ins are taken when the lane is created, so later
 * changes by the page do not reach them.
 */
import { decode } from '../values.ts';
import { getter, method } from './intrinsics.ts';

export interface Lane {
  /** The main process chooses its file in this field, which is in no document. */
  input: HTMLInputElement;
  /** Reads that file: a value's text and then its byte arrays, of these sizes. */
  read(textSize: number, blobSizes: number[], use: (value: unknown) => void): Promise<void>;
}

export function createLane(): Lane {
  const [Reader, Pledge, Bytes] = [FileReader, Promise, Uint8Array];
  const filesOf = getter(HTMLInputElement.prototype, 'files');
  const resultOf = getter(Reader.prototype, 'result');
  const start = method(Reader.prototype.readAsArrayBuffer);
  const listen = method(EventTarget.prototype.addEventListener);
  const decoder = new TextDecoder();
  const toText = decoder.decode.bind(decoder);
  const input = document.createElement('input');
  input.type = 'file';

  function unpack(buffer: ArrayBuffer, textSize: number, blobSizes: number[]): unknown {
    let end = textSize;
    // With a text of 10 bytes and sizes [3, 2], the arrays are bytes 10 to 12 and 13 to 14.
    const blobs = blobSizes.map((size) => {
      end += size;
      // The inner array is a view and the outer one a copy, so a small array does not keep the
      // whole file in memory.
      return new Bytes(new Bytes(buffer, end - size, size));
    });
    return decode({ text: toText(new Bytes(buffer, 0, textSize)), blobs });
  }

  return {
    input,
    read: (textSize, blobSizes, use) =>
      new Pledge((resolve, reject) => {
        const reader = new Reader();
        listen(reader, 'loadend', () => {
          // An exception that left this listener would never settle the promise.
          try {
            resolve(use(unpack(resultOf(reader) as ArrayBuffer, textSize, blobSizes)));
          } catch (failure) {
            reject(failure);
          }
        });
        start(reader, filesOf(input)?.[0] as File);
      }),
  };
}
