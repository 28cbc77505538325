// The main process's end of the line to the engine's page.
import { textOf } from '../../../base/json.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { FromPage, ToPage } from '../../records.ts';

export interface PageHandlers {
  /** Carries out the call with this id. */
  run(id: string): Promise<void>;
  hear(frame: FromPage): void;
  /** The page was loaded anew: what it was told before may be lost. */
  begunAnew(): void;
}

export interface RelayPage {
  /** Sends the page a frame. Before it listens, frames wait, in their order. */
  send(frame: ToPage): void;
  serve(handlers: PageHandlers): void;
}

/**
 * Registers the page's channels. This comes with all other channels: the page tells only once that it listens, and the
 * engine may start long after.
 */
export function registerPage({ registry, sendToPage }: MainContext): RelayPage {
  let early: ToPage[] | undefined = [];
  let handlers: PageHandlers | undefined;

  registry.handle('relay:call', (id) => handlers?.run(textOf(id)));
  registry.on('relay:out', (frame) => handlers?.hear(frame));
  registry.on('relay:ready', () => {
    const waiting = early;
    early = undefined;
    if (!waiting) handlers?.begunAnew();
    for (const frame of waiting ?? []) sendToPage('relay:in', frame);
  });

  return {
    send(frame) {
      if (early) early.push(frame);
      else sendToPage('relay:in', frame);
    },
    serve(given) {
      handlers = given;
    },
  };
}
