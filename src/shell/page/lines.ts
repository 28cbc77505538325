import { decode, encode } from '../values.ts';

/** A value as one text: its JSON, then a line of base64 for each byte array. */
export function toLines(value: unknown): string {
  const { text, blobs } = encode(value);
  return [text, ...blobs.map((blob) => blob.toBase64())].join('\n');
}

export function fromLines(lines: string): unknown {
  if (!lines.includes('\n')) return decode({ text: lines, blobs: [] });
  const [text = '', ...rest] = lines.split('\n');
  return decode({ text, blobs: rest.map((line) => Uint8Array.fromBase64(line)) });
}
