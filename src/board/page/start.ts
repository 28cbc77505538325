import { attempt } from '../../base/answer.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { beforeLeaving } from '../../shell/page/index.ts';
import type { PurgeReport } from '../channels.ts';
import { kbEnRevision as isInReview } from '../live/parking.ts';
import type { KanbanCard } from '../records.ts';
import { fillBoardView } from './board-view.ts';
import { startEditor } from './editor/open.ts';
import { saveForGood } from './editor/save.ts';
import { startTemplatesMenu } from './editor/templates-menu.ts';
import { commitInlineEdits } from './hand/inline/open.ts';
import { startHand } from './hand/start.ts';
import { outside, type Ports, session } from './outside.ts';
import { openSession } from './session.ts';
import { keepBoardName } from './view/board-name.ts';
import { keepTypedBy } from './view/paint.ts';
import { startView } from './view/start.ts';

export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  openSession();
  session.restauraTableroDelDisco();
  fillBoardView();
  keepTypedBy(commitInlineEdits);
  startView();
  startHand();
  startEditor();
  startTemplatesMenu();
  context.api.onKbPurged(session.applyPurgeReport);
  context.api.onKbOutside(session.onOutsideWrite);
  // Every feature has started by then, and no timer has run.
  queueMicrotask(() => {
    session.flushAtStart();
    // Behind the layout's own, which first looks at the panels: this one would send it without them.
    beforeLeaving(flush);
  });
}

function flush(): void {
  for (const keep of [keepBoardName, saveForGood, commitInlineEdits]) attempt(keep);
  session.kbFlushDisk();
}

/** What the boot does with the board once the chats are there. */
export const bootPorts = {
  board: () => session.live.KB,
  applyDeferredPurges: () => session.applyDeferredPurges(),
  kbAplicaPurga: (ids: string[]) => session.kbAplicaPurga(ids),
  applyPurgeReport: (report: PurgeReport) => session.applyPurgeReport(report),
};

export const kbEnRevision = (card: KanbanCard) => isInReview(session.live.KB, card);
