// SHA-256 for pure code that cannot wait: the page's own digest only answers with a promise.
// The main process has `sha256Hex`, which is several times faster.

const PRIMES = Array.from({ length: 310 }, (_none, at) => at + 2).filter((n, _at, all) =>
  all.every((divisor) => divisor >= n || n % divisor !== 0),
);
const fractionOf = (root: number) => (root % 1) * 2 ** 32;
const FIRST_STATE = Int32Array.from(PRIMES.slice(0, 8), (prime) => fractionOf(Math.sqrt(prime)));
const ROUND_CONSTANTS = Int32Array.from(PRIMES, (prime) => fractionOf(Math.cbrt(prime)));

const rotate = (word: number, bits: number) => (word >>> bits) | (word << (32 - bits));

function padded(bytes: Uint8Array): DataView {
  const blocks = new Uint8Array(Math.ceil((bytes.length + 9) / 64) * 64);
  blocks.set(bytes);
  blocks[bytes.length] = 0x80;
  const view = new DataView(blocks.buffer);
  view.setBigUint64(blocks.length - 8, BigInt(bytes.length * 8));
  return view;
}

function compress(state: number[], schedule: number[]): number[] {
  for (let i = 16; i < 64; i++) {
    const far = schedule[i - 15] ?? 0;
    const near = schedule[i - 2] ?? 0;
    const mixed =
      (rotate(far, 7) ^ rotate(far, 18) ^ (far >>> 3)) + (rotate(near, 17) ^ rotate(near, 19) ^ (near >>> 10));
    schedule[i] = (mixed + (schedule[i - 16] ?? 0) + (schedule[i - 7] ?? 0)) | 0;
  }
  let [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0] = state;
  for (let i = 0; i < 64; i++) {
    const input = (ROUND_CONSTANTS[i] ?? 0) + (schedule[i] ?? 0);
    const first = (h + (rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25)) + ((e & f) ^ (~e & g)) + input) | 0;
    const second = (rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22)) + ((a & b) ^ (a & c) ^ (b & c));
    h = g;
    g = f;
    f = e;
    e = (d + first) | 0;
    d = c;
    c = b;
    b = a;
    a = (first + second) | 0;
  }
  return [a, b, c, d, e, f, g, h].map((word, i) => (word + (state[i] ?? 0)) | 0);
}

/** The digest of the text's UTF-8 bytes, as 64 lower-case hexadecimal digits. */
export function sha256OfText(text: string): string {
  const blocks = padded(new TextEncoder().encode(text));
  const schedule: number[] = [];
  let state = [...FIRST_STATE];
  for (let start = 0; start < blocks.byteLength; start += 64) {
    for (let i = 0; i < 16; i++) schedule[i] = blocks.getInt32(start + 4 * i);
    state = compress(state, schedule);
  }
  return state.map((word) => (word >>> 0).toString(16).padStart(8, '0')).join('');
}
