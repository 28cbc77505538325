/*
 * Starts the shared parts of a page from the context's api, storage and clock, after storing and
 * announcing the language.
 */
import { writeStored } from '../../base/storage.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { LANG } from '../strings.ts';
import { spareSlowGraphics } from './appearance.ts';
import { startBusy } from './busy.ts';
import { startConfirm } from './confirm.ts';
import { startFocus } from './focus.ts';
import { startMenus } from './menu.ts';
import { startModals } from './modal.ts';
import { startNotices } from './notice.ts';
import { startQuestions } from './questions.ts';
import { startSecondPress } from './second-press.ts';
import { startToast } from './toast.ts';

export function start({ api, storage, clock }: PageContext): void {
  writeStored(storage, 'lang', LANG);
  api.setLang(LANG);
  // Until this call toasts run on the system clock, so it comes before the parts below.
  startToast(clock);
  startNotices();
  startFocus();
  startSecondPress();
  startModals();
  startMenus();
  startBusy();
  startConfirm();
  // In web mode `zuvWebConfirm` asks for a typed yes instead of a button.
  startQuestions(api.webMode);
  // In web mode a browser draws the page, on another machine.
  if (!api.webMode) spareSlowGraphics();
}
