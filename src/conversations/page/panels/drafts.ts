// Stores the unsent words and attachments of all chats as they change, so that they outlive the page.
import type { Cancel } from '../../../base/clock.ts';
import { beforeLeaving } from '../../../shell/page/index.ts';
import { showSentence, showToast } from '../../../ui/page/index.ts';
import type { Draft } from '../../record/draft.ts';
import { draftNames, type KeptDrafts, openDrafts } from '../../record/kept-drafts.ts';
import { waits } from '../../waits.ts';
import { outside } from './outside.ts';

const UNSAVED = 'Lo que escribes sin enviar no se puede guardar: envíalo o cópialo antes de cerrar.';
const DAMAGED =
  'Los mensajes a medio escribir estaban dañados y no se han podido recuperar. Lo que escribas ahora sí se guarda.';

/** The drafts of all chats. They are opened before there is a panel. */
export let keptDrafts: KeptDrafts;

/** What the composers hold, each with its draft's name. Given at the start, because it asks all panels. */
let inComposers: () => [name: string, draft: Draft][];

let due: Cancel | undefined;
let isTold = false;

/** Saves all drafts. False when page storage refused. */
export function saveDrafts(isLast?: boolean): boolean {
  due?.();
  due = undefined;
  return keptDrafts.save(inComposers(), isLast);
}

export function tellUnsaved(): void {
  if (!isTold) showToast(UNSAVED, waits.refusalNotice);
  isTold = true;
}

function saveOrTell(isLast?: boolean): void {
  if (!saveDrafts(isLast)) tellUnsaved();
}

/** Saves all drafts, but not on a server, which does so with each input, before that counts. */
function saveOnDesktop(isLast = false): void {
  if (!outside.api.webMode) saveOrTell(isLast);
}

/** Has the drafts saved soon, because a composer has changed. */
export function noteDraft(): void {
  due ??= outside.clock.after(waits.saveDrafts, () =>
    requestIdleCallback(() => saveOnDesktop(), { timeout: waits.saveDraftsAtMost }),
  );
}

/** Keeps what was written for a chat that no panel shows. */
export function keepDraftFor(convId: string, draft: Draft): void {
  keptDrafts.keep(draftNames.chat(convId), draft);
  noteDraft();
}

/** Saves the drafts once a message is sent: its words must not come back, whenever the page ends. */
export const draftSent = () => saveOrTell();

export function startDrafts(read: typeof inComposers, isChatGone: (convId: string) => boolean): void {
  inComposers = read;
  const onDamage = () => showSentence(DAMAGED);
  keptDrafts = openDrafts(outside.storage, { isChatGone, isServer: outside.api.webMode, onDamage });
  // The first save tells it: on a server that is the first input, when somebody looks.
  if (keptDrafts.isDamaged) noteDraft();
  beforeLeaving(() => saveOnDesktop(true));
}
