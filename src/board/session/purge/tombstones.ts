// A card on a board has no tombstone, and no tombstone lies in the future.
import { recordOf } from '../../../base/json.ts';
import { cardIds } from '../../document.ts';
import type { SessionCore } from '../ports.ts';

export function createTombstones({ clock, live }: SessionCore) {
  return {
    kbLapidasCoherentes(): boolean {
      const tombstones = recordOf(live.KB.tombstones);
      // Object.hasOwn looks at own keys alone, so a card id that equals an inherited name such as
      // `constructor` is not taken for one with a tombstone.
      const wrong = cardIds(live.KB).filter((id) => Object.hasOwn(tombstones, id));
      for (const id of wrong) delete tombstones[id];
      return wrong.length > 0;
    },
    kbAjustaLapidasFuturas(): number {
      const tombstones = recordOf(live.KB.tombstones);
      const now = clock.now();
      // Values that are not finite numbers stay as they are. With now at 1000, 1500 becomes 1000,
      // and 1000 itself is not counted.
      const ahead = Object.keys(tombstones).filter(
        (id) => Number.isFinite(tombstones[id]) && Number(tombstones[id]) > now,
      );
      for (const id of ahead) tombstones[id] = now;
      return ahead.length;
    },
  };
}
