// What the page's start-up calls of features that are not built yet. A feature that lands deletes its lines.
import type { PageContext } from '../../bridge/page/index.ts';
import type { Loop } from '../../loops/records.ts';

const nothing = () => {};
const nothingToWaitFor = async () => {};
const notStarted = (_context: PageContext) => {};

export const later = {
  start: {
    chat: notStarted,
    board: notStarted,
    manager: notStarted,
    loops: notStarted,
    workspaces: notStarted,
    cards: notStarted,
    settings: notStarted,
    updates: notStarted,
    webAdapter: notStarted,
  },

  boot: {
    // conversations
    restableceModelosDeAgentes: nothingToWaitFor,
    // board
    board: () => ({ purgadas: {}, tombstones: {} }),
    applyDeferredPurges: nothing,
    kbAplicaPurga: nothing,
    kbAvisaPapelera: nothing,
    kbRetiraLapidasIncoherentes: nothing,
    // cards
    religaLineasDelVigilante: nothing,
    // sharing
    shareInboxCheck: nothingToWaitFor,
    shareSyncNow: nothingToWaitFor,
    skillInboxCheck: nothingToWaitFor,
  },

  // workspaces
  loadWorkspaces: nothing,
  bootResumeAllWorkspaces: (_lastView: string | null, _activeWsId: string | null) => {},
  // conversations
  allLivePanels: () => [],
  // board
  hideKanban: nothing,
  redrawBoardTexts: nothing,
  // loops
  adoptLoops: (_loops: Loop[]) => {},
  // sharing
  share: { shareOf: () => null, shareInfoModal: nothing },
  // settings
  refreshShortcutUI: nothing,
};
