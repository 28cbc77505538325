import { decode, type Encoded } from '../values.ts';

const asBuffer = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);

/** A value as one text: its JSON, then a line of base64 for each byte array. */
export function toLines({ text, blobs }: Encoded): string {
  // A join would copy a long text once more.
  if (blobs.length === 0) return text;
  return [text, ...blobs.map((blob) => asBuffer(blob).toString('base64'))].join('\n');
}

export function fromLines(lines: string): unknown {
  const [text = '', ...rest] = lines.split('\n');
  return decode({ text, blobs: rest.map((line) => new Uint8Array(Buffer.from(line, 'base64'))) });
}
