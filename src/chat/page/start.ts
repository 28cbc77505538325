import type { PageContext } from '../../bridge/page/index.ts';
import { chatView } from '../../conversations/page/panels/index.ts';
import { tellHeight } from '../../ui/page/index.ts';
import { fmtMsgTs, fullTimeOfSystem } from '../message-time.ts';
import { startDoneLines } from './done-lines/start.ts';
import { startLinks } from './links/listeners.ts';
import { startPreview } from './messages/preview.ts';
import { outside, type Ports } from './outside.ts';
import { startProgress } from './status/routing.ts';

/** Loads what the first chat that opens would wait for: its fonts and its calendar. */
function warmUpWhenIdle(): void {
  requestIdleCallback(() => {
    for (const face of document.fonts) face.load().catch(() => {});
    fmtMsgTs(0, 0);
    fullTimeOfSystem(new Date(0));
  });
}

export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  tellHeight(chatView().firstElementChild as HTMLElement, '--topbar-height');
  startLinks();
  startPreview();
  startProgress();
  startDoneLines();
  warmUpWhenIdle();
}
