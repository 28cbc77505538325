// Everybody who watches. The page is looked at once for all of them, and not at all while there are none.
import { messageOf } from '../../../base/answer.ts';
import type { StageDiagnostics } from './diagnostics.ts';
import { takesBrotli } from './packing.ts';
import type { Visit } from './requests.ts';
import type { Sessions } from './sessions.ts';
import type { State } from './snapshots.ts';
import { openStream, type Stream } from './stream.ts';
import { type Lap, timeView } from './timings.ts';

const UNAVAILABLE = 'event: unavailable\ndata: {}\n\n';

interface Parts {
  sessions: Sessions;
  diagnostics?: StageDiagnostics;
  snapshot(lap?: Lap): Promise<State>;
  logError(line: string): void;
}

export function createStreams({ sessions, diagnostics, snapshot, logError }: Parts) {
  const streams = new Set<Stream>();
  let isClosed = false;
  let building: Promise<void> | undefined;
  let isWanted = false;
  let isAwake = false;
  /** Why the last look failed: it is tried four times a second, and told once. */
  let trouble = '';

  function drop(stream: Stream): void {
    streams.delete(stream);
    stream.end();
  }

  async function flush(): Promise<void> {
    if (isClosed) return;
    for (const stream of streams) if (!sessions.get(stream.token) || !stream.isLive()) drop(stream);
    if (!building) {
      isWanted = false;
      if (streams.size === 0) return;
      building = build();
    }
    await building;
  }

  async function build(): Promise<void> {
    const timing = timeView(diagnostics, streams.size);
    try {
      const state = await snapshot(timing?.lap);
      trouble = '';
      timing?.measure(state);
      const tell = timing?.tell ?? ((stream: Stream) => stream.tell(state));
      for (const stream of streams) if (sessions.get(stream.token)) tell(stream, state);
    } catch (failure) {
      const reason = messageOf(failure);
      if (reason !== trouble && !isClosed) logError(`browsers get no view: ${reason}`);
      trouble = reason;
      for (const stream of streams) stream.note(UNAVAILABLE);
    } finally {
      timing?.end();
      building = undefined;
      if (isWanted) wake();
    }
  }

  /** Looks at the page soon. Whatever is answered now goes out before that. */
  function wake(): void {
    if (isClosed) return;
    isWanted = true;
    if (building || isAwake) return;
    isAwake = true;
    setImmediate(() => {
      isAwake = false;
      void flush();
    });
  }

  function endAll(those: (stream: Stream) => boolean = () => true): void {
    for (const stream of streams) if (those(stream)) drop(stream);
  }

  return {
    flush,
    wake,

    /** Resolves once everybody has been told how things are now, or will be by a line that is slow. */
    async show(): Promise<void> {
      await building;
      await flush();
    },

    open({ request, response }: Visit, token: string): void {
      const stream = openStream(response, token, takesBrotli(request));
      streams.add(stream);
      response.on('close', () => streams.delete(stream));
      wake();
    },

    /** Sends everybody a sign of life, so that neither the proxy nor the browser takes a quiet line for a dead one. */
    beat(): void {
      for (const stream of streams) stream.note(': heartbeat\n\n');
    },

    signedOut: (token: string) => endAll((stream) => stream.token === token),

    close(): void {
      isClosed = true;
      endAll();
    },
  };
}
