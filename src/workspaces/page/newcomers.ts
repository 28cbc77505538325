// The window, as newcomers need it.
import { chatView, startState, workspaceState } from '../../conversations/page/index.ts';
import { askConfirm, isModalOpen, isNaming, isShown, showToast } from '../../ui/page/index.ts';
import { createNewcomers } from '../newcomers/index.ts';
import type { NewcomerQuestion, Newcomers } from '../newcomers/records.ts';
import { waits } from '../waits.ts';
import { outside } from './outside.ts';

let usedAt = Number.NEGATIVE_INFINITY;

export function startNewcomers(): void {
  const note = () => {
    usedAt = outside.clock.monotonic();
  };
  const signs = ['keydown', 'input', 'pointerdown', 'pointermove', 'dragover'];
  for (const type of signs) window.addEventListener(type, note, true);
  outside.api.onWsKeptOut(() => newcomers.lookAgain());
}

/**
 * Whether the user is just typing or pointing: the question would take the next words of a sentence, and a click that
 * is on its way would answer it unread.
 */
export const isInUse = () => outside.clock.monotonic() - usedAt < waits.pauseInUse;

const ANSWERS = { yes: 'yes', no: 'no', cancel: 'later' } as const;

async function ask(question: NewcomerQuestion) {
  if (isModalOpen()) return undefined;
  const answer = await askConfirm({
    ...question,
    yes: 'Permitir',
    no: 'No permitir',
    cancel: 'Más tarde',
    comesUnasked: true,
  });
  return answer in ANSWERS ? ANSWERS[answer as keyof typeof ANSWERS] : undefined;
}

/** The newcomers of this page, there from the first moment on: features may join before this one has started. */
export const newcomers: Newcomers = createNewcomers({
  get api() {
    return outside.api;
  },
  get clock() {
    return outside.clock;
  },
  get storage() {
    return outside.storage;
  },
  workspaces: () => workspaceState.WORKSPACES,
  isRootKnown: () => startState.isRootKnown,
  canAsk: () => isShown(chatView()) && !isModalOpen() && !isInUse() && !isNaming(),
  ask,
  toast: (text) => showToast(text, waits.folderNotice),
});
