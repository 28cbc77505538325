/** The cells that the page and its worker share. `call` is negative for a piece that was fetched. */
export const Cell = { ready: 0, full: 1, call: 2, size: 3 } as const;

export interface WorkerSetup {
  cells: Int32Array;
  bytes: Uint8Array;
  cell: typeof Cell;
  address: string;
  more: string;
}

export interface FetchOrder {
  call: number;
  ticket: string;
}

/** Hands answers to a page that is blocked. Runs from its own source text, so it can use nothing from outside. */
export function answerWorker(): void {
  self.onmessage = ({ data: { cells, bytes, cell, address, more } }: MessageEvent<WorkerSetup>) => {
    const put = (call: number, piece: Uint8Array) => {
      // The page's call for the piece before can come late, and then wakes a wait that it did not mean.
      while (Atomics.load(cells, cell.full) === 1) Atomics.wait(cells, cell.full, 1);
      bytes.set(piece);
      cells[cell.call] = call;
      cells[cell.size] = piece.length;
      Atomics.store(cells, cell.full, 1);
    };
    self.onmessage = async ({ data: { call, ticket } }: MessageEvent<FetchOrder>) => {
      for (;;) {
        const response = await fetch(address, { method: 'POST', body: ticket });
        const piece = await response.bytes();
        if (piece.length > 0) put(-call, piece);
        if (piece[0] !== more.charCodeAt(0)) return;
      }
    };
    Object.assign(globalThis, { put: (call: number, base64: string) => put(call, Uint8Array.fromBase64(base64)) });
    Atomics.store(cells, cell.ready, 1);
  };
}
