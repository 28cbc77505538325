import { brotliDecompressSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { packOnce } from './packing.ts';

test('a file is packed once for all who ask for it, and anew when it has changed', async () => {
  const ask = (text: string) => packOnce('client.js', Buffer.from(text));
  const first = await ask('uno');
  expect(await ask('uno')).toBe(first);
  expect(brotliDecompressSync(await ask('dos')).toString()).toBe('dos');
});
