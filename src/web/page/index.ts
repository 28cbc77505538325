// The page of web mode, which nobody looks at: a program drives it for the browsers that mirror it.
import { attempt } from '../../base/answer.ts';
import { isBoardOnDisk, recordsOpen, saveTyped, session } from '../../board/page/index.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { abortMessage, renderAttachs } from '../../chat/page/index.ts';
import {
  allPanels,
  hostOf,
  isChatGone,
  type Neighbours,
  ownPanels,
  persistConversation,
  savePanelQueues,
} from '../../conversations/page/index.ts';
import { loopView, stopLoops } from '../../loops/page/index.ts';
import { sectionOpen } from '../../manager/page/index.ts';
import { $, menuOpen, modalsOpen, showToast } from '../../ui/page/index.ts';
import { panelWorkspace, persistWs, workspaceState } from '../../workspaces/page/index.ts';
import { createAdapter, type PagePorts } from './adapter/index.ts';
import { takeUploads } from './adapter/uploads.ts';

const NOTICE_MS = 5000;

let adapter: ReturnType<typeof createAdapter> | undefined;

export const webPort: Neighbours['web'] = {
  zuvWebTrack: (work) => adapter?.zuvWebTrack(work),
};

/** What was typed a moment ago is part of it. */
function saveBoard(): boolean {
  saveTyped();
  return isBoardOnDisk();
}

function portsOf({ api, storage, clock }: PageContext): PagePorts {
  return {
    api,
    storage,
    clock,
    panels: allPanels,
    hostOf,
    isOwn: (panel) => ownPanels().includes(panel),
    workspaceOf: (panel) => panelWorkspace(panel)?.id ?? '',
    isChatGone,
    checkpoint: (panel) => persistConversation(panel, { tasks: panel.busy, webCheckpoint: true }),
    drawAttachments(panel, attachments) {
      panel.attachments = attachments;
      renderAttachs(panel);
    },
    stop: abortMessage,
    saveBoard,
    saveQueues: savePanelQueues,
    saveLayout: () => void attempt(persistWs),
    stopLoops,
    isLoopRunning: loopView.isRunning,
    // The card editor and the forms are made anew each time.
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

/** Nobody would see it, and the page would stand still for ever. */
function noNativeDialog(): never {
  throw new Error('Diálogo nativo no disponible; usa el diálogo web explícito.');
}

/** Comes last: it uses all the others. */
export function start(context: PageContext): void {
  const { api } = context;
  if (!api.webMode) return;
  adapter = createAdapter(portsOf(context));
  Object.assign(window, adapter, { alert: noNativeDialog, confirm: noNativeDialog, prompt: noNativeDialog });
  takeUploads(api);
  api.onWebNotice((sentence) => showToast(sentence, NOTICE_MS));
}
