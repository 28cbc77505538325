import { pieceEnd } from '../../base/text-changes.ts';
import { encode } from '../values.ts';
import { Mark, type Request } from '../wire.ts';
import { method } from './intrinsics.ts';

// The browser relays many small pieces far sooner than one large one, and base64 far sooner than other text.
const PIECE = 49_152;

/** Sends requests to the main process. Each leaves by this one road and at once, which is what keeps them in order. */
export function createOutbox(post: (piece: string) => void, secret: string): (request: Request) => void {
  const slice = method(String.prototype.slice);
  const toBase64 = method(Uint8Array.prototype.toBase64);
  const encoder = new TextEncoder();
  const toBytes = encoder.encode.bind(encoder);
  let halfSent = false;

  /** Posts all but the last piece of a text, and answers that one. */
  function postUpToLast(text: string): string {
    let start = 0;
    for (let end = pieceEnd(text, 0, PIECE); end < text.length; end = pieceEnd(text, start, PIECE)) {
      post(secret + Mark.more + toBase64(toBytes(slice(text, start, end))));
      start = end;
    }
    return slice(text, start);
  }

  return (request) => {
    const runs: string[] = [];
    const { text, blobs } = encode(request, runs);
    // A script can be stopped anywhere, and what it left must not spoil the save that follows.
    if (halfSent) post(secret + Mark.forget);
    halfSent = true;
    for (let i = 0; i < blobs.length; i++) {
      const blob = blobs[i] as Uint8Array;
      post(`${secret}${Mark.blobSize}${blob.length}`);
      for (let at = 0; at < blob.length; at += PIECE) {
        post(secret + Mark.blobData + toBase64(blob.subarray(at, at + PIECE)));
      }
    }
    for (let i = 0; i < runs.length; i++) {
      post(secret + Mark.endOfRun + toBase64(toBytes(postUpToLast(runs[i] as string))));
    }
    post(secret + Mark.last + postUpToLast(text));
    halfSent = false;
  };
}
