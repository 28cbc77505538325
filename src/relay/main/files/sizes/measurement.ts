import { MINUTE } from '../../../../base/durations.ts';
import type { Services } from '../../../../base/main/services.ts';
import { MiB } from '../../../../base/sizes.ts';
import { createFolderSizes, type FolderSizes, isListed, isSize } from './folders.ts';

const TOPE = 15 * MINUTE;
const SALIDA_MAX = 64 * MiB;
const REG_MAX = MiB;

export interface Measured {
  sizes: FolderSizes;
  /** Some folder could not be read. */
  parcial: boolean;
}

/** Takes the records out of what a program prints. False when there is more than anybody prints in earnest. */
function createRecordReader(use: (record: string) => void): (chunk: Buffer) => boolean {
  let total = 0;
  let rest: Buffer = Buffer.alloc(0);
  return (chunk) => {
    total += chunk.length;
    const text = rest.length > 0 ? Buffer.concat([rest, chunk]) : chunk;
    let from = 0;
    for (let end = text.indexOf(0); end >= 0; end = text.indexOf(0, from)) {
      if (end - from > REG_MAX) return false;
      use(text.toString('utf8', from, end));
      from = end + 1;
    }
    rest = text.subarray(from);
    return total <= SALIDA_MAX && rest.length <= REG_MAX;
  };
}

function readerFor(root: string, sizes: FolderSizes) {
  const inside = `${root}/`;
  return createRecordReader((record) => {
    const tab = record.indexOf('\t');
    const bytes = Number(record.slice(0, tab));
    const path = record.slice(tab + 1);
    if (tab < 1 || !isSize(bytes) || !(path === root || path.startsWith(inside))) return;
    const relative = path.slice(inside.length);
    if (path === root || (relative !== '' && isListed(relative))) sizes.add(relative, bytes);
  });
}

/** Measures the folders of a root. Resolves with nothing when the measurement does not count. `end` stops it. */
export function mide({ spawn, clock }: Pick<Services, 'spawn' | 'clock'>, command: string[], root: string) {
  const sizes = createFolderSizes();
  const [program = '', ...args] = command;
  const child = spawn(program, [...args, root], { env: {}, cwd: '/', stdio: ['ignore', 'pipe', 'ignore'] });
  let isBad = false;

  function end(): void {
    isBad = true;
    child.kill('SIGKILL');
  }

  const readMore = readerFor(root, sizes);
  // A program that could not be started has no output.
  child.stdout?.on('data', (chunk: Buffer) => {
    if (!isBad && !readMore(chunk)) end();
  });
  const cancel = clock.after(TOPE, end);
  const done = new Promise<Measured | undefined>((resolve) => {
    child.on('error', () => resolve(undefined));
    child.on('close', (code) => {
      const counts = !isBad && (code === 0 || code === 1) && sizes.map.has('');
      resolve(counts ? { sizes, parcial: code === 1 } : undefined);
    });
  }).finally(cancel);
  return { done, end };
}

export type Measurement = ReturnType<typeof mide>;
