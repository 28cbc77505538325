// The page of web mode, which nobody looks at: a program drives it for the browsers that mirror it.
import { attempt } from '../../base/answer.ts';
import { isBoardOnDisk, recordsOpen, saveTyped, session } from '../../board/page/index.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { abortMessage } from '../../chat/page/index.ts';
import {
  allPanels,
  hostOf,
  type Neighbours,
  ownPanels,
  persistConversation,
  saveDrafts,
  savePanelQueues,
} from '../../conversations/page/index.ts';
import { loopView, stopLoops } from '../../loops/page/index.ts';
import { sectionOpen } from '../../manager/page/index.ts';
import { $, holdToast, menuOpen, modalsOpen, showToast } from '../../ui/page/index.ts';
import { persistWs, workspaceState } from '../../workspaces/page/index.ts';
import { createAdapter, type PagePorts } from './adapter/index.ts';
import { takeUploads } from './adapter/uploads.ts';

const NOTICE_MS = 8000;

const SIGNS_OF_LIFE = ['pointerdown', 'keydown', 'input'];

let adapter: ReturnType<typeof createAdapter> | undefined;

export const webPort: Neighbours['web'] = {
  zuvWebTrack: (work) => adapter?.zuvWebTrack(work),
};

/** Saves the board, and with it what was typed a moment ago. */
function saveBoard(): boolean {
  saveTyped();
  return isBoardOnDisk();
}

function portsOf({ api, clock }: PageContext): PagePorts {
  return {
    api,
    clock,
    panels: allPanels,
    hostOf,
    isOwn: (panel) => ownPanels().includes(panel),
    checkpoint: (panel) => persistConversation(panel, { tasks: panel.busy, webCheckpoint: true }),
    saveDrafts,
    stop: abortMessage,
    saveBoard,
    saveQueues: savePanelQueues,
    saveLayout: () => void attempt(persistWs),
    stopLoops,
    isLoopRunning: loopView.isRunning,
    // All other fields, those of the card editor and the forms, are made anew each time.
    sharedFields: () => [[$('kbBoardName'), session.live.KB.activeId]],
    place: () => [
      workspaceState.activeWsId,
      session.live.KB.activeId,
      recordsOpen(),
      sectionOpen(),
      menuOpen(),
      modalsOpen(),
    ],
  };
}

/** Stands in for the browser's own dialogs. Nobody would see one, and the page would stand still for ever. */
function noNativeDialog(): never {
  throw new Error('Diálogo nativo no disponible; usa el diálogo web explícito.');
}

/**
 * Shows the server's notices. The latest stays until somebody is there again: a backup may fail long after its user has
 * turned to other things.
 */
function showNotices(api: PageContext['api']): void {
  let release: (() => void) | undefined;
  function letGo(): void {
    release?.();
    release = undefined;
  }
  for (const sign of SIGNS_OF_LIFE) window.addEventListener(sign, letGo, true);
  api.onWebNotice((sentence) => {
    letGo();
    release = holdToast(sentence);
    showToast(sentence, NOTICE_MS);
  });
}

/** Starts what browsers need of the page, if there are any. Comes last: it uses all other features. */
export function start(context: PageContext): void {
  const { api } = context;
  if (!api.webMode) return;
  adapter = createAdapter(portsOf(context));
  Object.assign(window, adapter, { alert: noNativeDialog, confirm: noNativeDialog, prompt: noNativeDialog });
  takeUploads(api, () => allPanels().map(({ input }) => input));
  showNotices(api);
}
