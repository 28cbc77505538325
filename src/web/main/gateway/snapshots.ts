// The page as a browser gets it, in one text for everybody who watches.
import { yieldToLoop } from '../../../base/main/loop.ts';
import { createQueue } from '../../../base/queue.ts';
import { createSanitizer, sanitizeAttributes } from '../../protocol/sanitizer.ts';
import type { GatewayHost, Journal } from '../ports.ts';
import type { Control } from './control.ts';
import { createImages } from './images.ts';
import type { Resources } from './resources.ts';

const LOGO = /^zuv-logo\.svg$|\/src\/zuv-logo\.svg$/;

interface Parts {
  host: GatewayHost;
  epoch(): string;
  journal: Journal;
  control: Control;
  resources: Resources;
}

export function createSnapshots({ host, epoch, journal, control, resources }: Parts) {
  const images = createImages();
  const { prepare, addressesIn, sanitizeTree } = createSanitizer();
  const inTurn = createQueue();

  const addressFor = (address: string) =>
    images.addressFor(address) ?? resources.addressFor(address) ?? (LOGO.test(address) ? '/zuv-logo.svg' : undefined);

  async function build(): Promise<Buffer> {
    const state = await host.snapshot(images.held());
    await prepare(state.tree, yieldToLoop);
    images.beginView(addressesIn(state.tree), state.inline);
    let tree: string;
    try {
      tree = sanitizeTree(state.tree, addressFor);
    } finally {
      images.endView();
    }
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
    // Encoded once for everybody who watches: that takes longer than all the rest when a large board is in front.
    return Buffer.from(`${head.slice(0, -1)},"tree":${tree},${rest.slice(1)}`);
  }

  return {
    images,
    /** The JSON of a `PageSnapshot`. One is built at a time: each tells the page which pictures are here by now. */
    snapshot: () => inTurn(build),
  };
}
