// The loops in the manager's view: a card for each, and the form that makes and changes them.
import { $, isShown } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';
import { startDraft } from './form/draft.ts';
import { restoreForm } from './form/open.ts';
import { followHand } from './hand.ts';
import { renderAges, renderLoopsList } from './list.ts';

const AGES = 1000;

/** Draws the section. Does nothing while another one is shown. */
export function renderLoopsView(): void {
  if (!isShown($('zuvLoops'))) return;
  restoreForm();
  renderLoopsList();
}

export function startLoopsView(): void {
  startDraft();
  followHand();
  outside.clock.every(AGES, renderAges);
}
