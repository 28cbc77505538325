/*
 * Runs the worker's code in the test's own thread, with `self`, `fetch` and `Atomics.wait`
 * replaced, and collects each piece as the page would.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { answerWorker, Cell } from './worker.ts';

test('a wake-up that comes late does not make the worker write over a piece that the page has not read', async () => {
  const [cells, bytes] = [new Int32Array(new SharedArrayBuffer(16)), new Uint8Array(2)];
  const read: string[] = [];
  const pieces = ['+a', '+b', '=c'];
  const scope = { onmessage(_: { data: unknown }): void | Promise<void> {} };
  vi.stubGlobal('self', scope);
  vi.stubGlobal('fetch', async () => ({ bytes: async () => Buffer.from(pieces.shift() ?? '') }));
  function readPiece(): void {
    read.push(Buffer.from(bytes).toString());
    cells[Cell.full] = 0;
  }
  let wakes = 0;
  // Only every second wake-up reads the piece. `put` must therefore look at `full` again after
  // each wait, or '+b' would overwrite '+a'.
  vi.spyOn(Atomics, 'wait').mockImplementation(() => {
    if (cells[Cell.full] === 1 && ++wakes % 2 === 0) readPiece();
    return 'ok';
  });
  onTestFinished(() => void vi.unstubAllGlobals().restoreAllMocks());

  answerWorker();
  scope.onmessage({ data: { cells, bytes, cell: Cell, address: '', more: '+' } });
  await scope.onmessage({ data: { call: 1, ticket: '' } });
  // No `put` follows '=c' to wait for its reading.
  readPiece();
  expect(read).toEqual(['+a', '+b', '=c']);
});
