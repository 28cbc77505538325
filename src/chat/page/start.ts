import type { PageContext } from '../../bridge/page/index.ts';
import { tellHeight } from '../../ui/page/index.ts';
import { startDoneLines } from './done-lines/index.ts';
import { startFind } from './find/index.ts';
import { startChatKeys } from './keys/index.ts';
import { startLinks } from './links/index.ts';
import { startPreview } from './messages/index.ts';
import { outside, type Ports } from './outside.ts';
import { startProgress } from './status/index.ts';
import { chatView } from './view.ts';
import { warmUpWhenIdle } from './warm-up.ts';

export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  tellHeight(chatView().firstElementChild as HTMLElement, '--topbar-height');
  startLinks();
  startPreview();
  startProgress();
  startFind();
  startChatKeys();
  startDoneLines();
  warmUpWhenIdle();
}
