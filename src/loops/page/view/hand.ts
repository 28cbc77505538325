// What pointer and keys do in the section.
import { pushUndo } from '../../../conversations/page/index.ts';
import { $, isPopupOpen, showToast, walkWithArrows } from '../../../ui/page/index.ts';
import type { Loop } from '../../records.ts';
import { outside } from '../outside.ts';
import { fold } from './card.ts';
import { keepDraft } from './form/draft.ts';
import { cancelForm } from './form/leave.ts';
import { openLoopForm } from './form/open.ts';
import { formState } from './form/state.ts';
import { focusLoop, loopAt, moveTabStop, renderLoopsList, titles } from './list.ts';
import { openScheduleMenu } from './schedule.ts';

const RESTORED = 'Loop restaurado';

/**
 * The place is taken before the deletion, since the loop that moves up into it is next in line for
 * the focus; behind the end, the new last one is. Of three loops, deleting place 1 leads to the
 * former place 2, and deleting place 2 leads to place 1.
 */
function deleteLoop(loop: Loop): void {
  const { LOOPS, deleteLoops } = outside.loops.list;
  const place = LOOPS.indexOf(loop);
  // A loop that is already out of the list must not push a second undo.
  if (place < 0) return;
  const bringBack = deleteLoops([loop]);
  focusLoop(LOOPS[place] ?? LOOPS.at(-1));
  pushUndo('delete loop', () => {
    bringBack();
    showToast(RESTORED);
  });
}

const ACTIONS: Record<string, (loop: Loop) => void> = {
  edit: openLoopForm,
  // True marks the pass as started by hand, which skips the gate.
  run: (loop) => void outside.loops.passes.runLoop(loop, true),
  delete: deleteLoop,
};

/** Whether the user is selecting text. The end of that is no click on the card. */
const isSelecting = (card: HTMLElement) => {
  const selection = getSelection();
  return Boolean(selection?.toString() && selection.containsNode(card, true));
};

function onClick(event: MouseEvent): void {
  const found = loopAt(event.target);
  if (!found || !(event.target instanceof Element)) return;
  const [loop, card] = found;
  // A control without a known action swallows the click, so that reading a finding or just missing
  // a button does not fold the card.
  const control = event.target.closest<HTMLElement>('button, summary, .loop-finding, .loop-switch-row, .loop-actions');
  if (!control) {
    if (!isSelecting(card)) fold(card, loop);
  } else if (control.matches('.loop-title')) fold(card, loop);
  else if (control.matches('.loop-sched')) {
    event.stopPropagation();
    openScheduleMenu(event, control, loop, renderLoopsList);
  } else ACTIONS[control.dataset.act ?? '']?.(loop);
}

function onSwitch({ target }: Event): void {
  const [loop] = loopAt(target) ?? [];
  if (!loop || !(target instanceof HTMLInputElement)) return;
  outside.loops.list.switchLoop(loop, target.checked);
  renderLoopsList();
}

/** Cancels the form by Escape, but not by one that is for a menu, a list or the chat beside the section. */
function cancelByKey(event: KeyboardEvent): void {
  const { key, target, isComposing } = event;
  // A form that is out of view, as while another section is shown, is not cancelled.
  if (key !== 'Escape' || isComposing || !formState.open?.element.checkVisibility() || isPopupOpen()) return;
  // With nothing focused the target is the body, and the key still counts.
  if (target !== document.body && !$('zuvLoops').contains(target as Node)) return;
  if (target instanceof HTMLOptionElement) return;
  event.preventDefault();
  event.stopPropagation();
  cancelForm();
}

export function followHand(): void {
  const list = $('zuvLoopsList');
  $('zuvLoopNew').addEventListener('click', () => openLoopForm());
  list.addEventListener('click', onClick);
  list.addEventListener('change', onSwitch);
  for (const sign of ['input', 'change', 'focusin']) list.addEventListener(sign, keepDraft);
  list.addEventListener('focusin', ({ target }) => moveTabStop(loopAt(target)?.[1]));
  $('zuvLoops').addEventListener('keydown', (event) => {
    const { target } = event;
    // Arrows walk from the button for a new loop through the titles in card order. Keys from
    // elsewhere, such as the form's fields, are left alone.
    if (target instanceof Element && target.closest('#zuvLoopNew, .loop-card > header')) {
      walkWithArrows(event, [$('zuvLoopNew'), ...titles()]);
    }
  });
  // Capture runs this before the handlers further down, so that stopping the event keeps the
  // Escape from them.
  document.addEventListener('keydown', cancelByKey, true);
}
