// The engine's page asks what the web server asks, so the main process serves both like the window of a desktop. It
// keeps nothing: when it is lost, the engine begins anew.
import type { PageTransport } from '../../shell/index.ts';
import { EVENTS, type FromPage, type ToPage, WITHDRAWN } from '../records.ts';

export function startRelayPage({ invoke, send, listen }: PageTransport): void {
  const tell = (frame: FromPage) => send('relay:out', [frame]);

  for (const ch of [...EVENTS, WITHDRAWN]) {
    listen(ch, (value) => tell({ t: 'event', ch, args: value === undefined ? [] : [value] }));
  }
  listen('relay:in', (given) => {
    const frame = given as ToPage;
    if (frame.t === 'invoke') {
      const over = () => tell({ t: 'result', id: frame.id });
      invoke('relay:call', [frame.id]).then(over, over);
    } else if (frame.t === 'send') {
      send(frame.ch, frame.args);
      if (frame.sid !== undefined) tell({ t: 'sack', sid: frame.sid });
    } else {
      tell({ t: 'pong', id: frame.id });
    }
  });
  send('relay:ready', []);
}
