// The page as a browser gets it, in one text for everybody who watches.
import { yieldToLoop } from '../../../base/main/loop.ts';
import { createQueue } from '../../../base/queue.ts';
import { createSanitizer, sanitizeAttributes } from '../../protocol/sanitizer.ts';
import type { GatewayHost, Journal } from '../ports.ts';
import type { Control } from './control.ts';
import { createImages } from './images.ts';
import type { Resources } from './resources.ts';
import type { Lap } from './timings.ts';

/** How many pictures are looked at before others may go on. */
const SLICE = 20;

const LOGO = /^zuv-logo\.svg$|\/src\/zuv-logo\.svg$/;

/** The JSON of a `PageSnapshot`, in pieces, of which each state has most in common with the last. */
export type State = readonly Uint8Array[];

const encode = (text: string) => Buffer.from(text);

interface Parts {
  host: GatewayHost;
  epoch(): string;
  journal: Journal;
  control: Control;
  resources: Resources;
}

export function createSnapshots({ host, epoch, journal, control, resources }: Parts) {
  const images = createImages();
  const { prepare, addressesIn, sanitizeTree } = createSanitizer(encode);
  const inTurn = createQueue();

  const addressFor = (address: string) =>
    images.addressFor(address) ?? resources.addressFor(address) ?? (LOGO.test(address) ? '/zuv-logo.svg' : undefined);

  async function placesOf(addresses: readonly string[], inline: unknown): Promise<Map<string, string | undefined>> {
    const places = new Map<string, string | undefined>();
    images.beginView(addresses, inline);
    try {
      for (const address of addresses) {
        places.set(address, addressFor(address));
        if (places.size % SLICE === 0) await yieldToLoop();
      }
    } finally {
      images.endView();
    }
    return places;
  }

  async function build(lap?: Lap): Promise<State> {
    const state = await host.snapshot(images.held());
    lap?.('capture');
    await prepare(state.tree, yieldToLoop);
    const places = await placesOf(addressesIn(state.tree), state.inline);
    const tree = sanitizeTree(state.tree, (address) => places.get(address));
    lap?.('sanitize');
    const { revision, context, focus, native, auth, links, menu } = state;
    const head = JSON.stringify({ epoch: epoch(), revision, context });
    const { controller, controlVersion, fence } = control.state();
    const rest = JSON.stringify({
      document: { attrs: sanitizeAttributes(state.document.attrs) },
      focus,
      native,
      auth,
      links,
      menu,
      controller,
      controlVersion,
      fence,
      pending: journal.reviewPending(),
      recovery: host.recovery(),
    });
    const pieces = [encode(`${head.slice(0, -1)},"tree":`), ...tree, encode(`,${rest.slice(1)}`)];
    lap?.('encode');
    return pieces;
  }

  return {
    images,
    /** Builds a state. One at a time, for each tells the page which pictures are here by now. */
    snapshot: (lap?: Lap) => inTurn(() => build(lap)),
  };
}
