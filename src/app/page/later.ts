// What the page's start-up calls of features that are not built yet. A feature that lands deletes its lines.

import { APP_NAME } from '../../base/product.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import { showToast } from '../../ui/page/index.ts';

const nothing = () => {};
const no = () => false;
const none = () => null;
const nothingToWaitFor = async () => {};
const cannot = (what: string) => showToast(`Esta versión de ${APP_NAME} no puede ${what}.`, 3000);
const notStarted = (_context: PageContext) => {};

/** What of the neighbours is not there yet. */
type Later = Pick<Neighbours, 'share' | 'telegram' | 'updates' | 'web'>;

export const later = {
  start: {
    updates: notStarted,
    webAdapter: notStarted,
  },

  boot: {
    // sharing
    shareInboxCheck: nothingToWaitFor,
    shareSyncNow: nothingToWaitFor,
    skillInboxCheck: nothingToWaitFor,
  },

  neighbours: {
    share: {
      shareOf: none,
      shareModal: () => cannot('compartir chats'),
      shareProject: async () => cannot('compartir espacios de trabajo'),
      shareInfoModal: nothing,
      shareSyncNow: nothingToWaitFor,
      shareRenamePush: nothing,
      skillModal: () => cannot('compartir skills'),
      dropSharesFor: nothing,
      folderMoved: nothing,
    },
    telegram: { openWindow: () => cannot('conectar con Telegram') },
    updates: { holdsInput: no },
    web: { zuvWebTrack: nothing },
  } satisfies Later,
};
