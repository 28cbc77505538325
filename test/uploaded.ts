// Files that a browser sends to the small page of `openMirrored()`, by the real server's road.
import type { IncomingMessage } from 'node:http';
import { buffer } from 'node:stream/consumers';
import type { Page as BrowserPage } from 'playwright-core';
import type { MainContext } from '../src/bridge/main/context.ts';
import type { WebUpload } from '../src/web/channels.ts';
import { createArrivals } from '../src/web/main/gateway/arrivals.ts';
import type { Page } from '../src/web/main/host/page.ts';
import { createUploads } from '../src/web/main/host/uploads.ts';
import type { BridgeHost } from '../src/web/main/ports.ts';
import { manualClock } from './clock.ts';

interface Carried {
  ticket: string;
  files: { name: string; type: string; bytes: number[] }[];
}

/** Pastes files in the page, as `web/page/adapter/uploads.ts` does. */
function paste({ ticket, files }: Carried): void {
  const clipboardData = new DataTransfer();
  for (const { name, type, bytes } of files) {
    clipboardData.items.add(new File([new Uint8Array(bytes)], name, { type }));
  }
  const field = document.querySelector(`[data-zuv-upload-ticket="${ticket}"]`);
  field?.removeAttribute('data-zuv-upload-ticket');
  field?.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
}

/** Answers what becomes of a request: a piece has come, or the file is in the page. */
export function takeFiles(worker: BrowserPage, bridge: BridgeHost, context: string) {
  const arrivals = createArrivals(manualClock());
  let hear = (_result: { ticket: string; ok: boolean }) => {};
  const registry = {
    on(_channel: string, listener: typeof hear) {
      hear = listener;
      return () => {};
    },
  };
  const window = {
    send(_channel: string, { ticket, files }: WebUpload) {
      const carried = files.map(({ name, type, bytes }) => ({ name, type, bytes: [...bytes] }));
      void worker.evaluate(paste, { ticket, files: carried }).then(() => hear({ ticket, ok: true }));
    },
  };
  const page = {
    place: async () => context,
    commit: async () => ({ state: 'persisted', ...(await bridge.mark(context)) }),
  };
  const uploads = createUploads(
    { registry } as unknown as MainContext,
    { window, bridge, page: page as unknown as Page } as never,
  );

  return async (request: IncomingMessage): Promise<{ id: string; seq: number; answer: object }> => {
    const header = (name: string) => decodeURIComponent(String(request.headers[`x-zuv-${name}`] ?? ''));
    const [id, node, ahead, seq] = [header('id'), header('node'), Number(header('ahead')), Number(header('seq'))];
    const piece = await buffer(request);
    if (!seq) {
      await bridge.validateFiles({ node, context: '' }, context);
      return { id, seq, answer: { received: arrivals.add(id, ahead, piece) } };
    }
    const { bytes } = arrivals.take(id, ahead);
    const file = { name: header('filename'), type: header('mime'), node, context: '', bytes };
    return { id, seq, answer: await uploads.deliver(file, () => {}) };
  };
}
