// What is typed in the form outlives the page.
import { attempt } from '../../../../base/answer.ts';
import { tellUnsaved } from '../../../../conversations/page/index.ts';
import { openDraft } from '../../../../conversations/record/stored-draft.ts';
import { beforeLeaving } from '../../../../shell/page/index.ts';
import { outside } from '../../outside.ts';
import { changesIn, type FormSettings, readForm } from './read.ts';
import { formState } from './state.ts';

const KEY = 'loopForm';

interface Kept {
  /** The id of the loop that was edited. */
  id?: string;
  settings: FormSettings;
  /** The names of the settings that the user has changed. An earlier version did not tell them. */
  changed?: string[];
}

let draft: ReturnType<typeof openDraft> | undefined;
let left: Kept | undefined;

export function startDraft(): void {
  draft = openDraft(outside, KEY, tellUnsaved);
  const { stored } = draft;
  left = stored ? attempt(() => JSON.parse(stored)) : undefined;
  beforeLeaving(() => {
    keepDraft();
    draft?.flush();
  });
}

export function keepDraft(): void {
  const form = formState.open;
  // Out of view its lines cannot be told apart, and nobody has changed them since.
  if (!form?.element.checkVisibility()) return;
  const settings = readForm(form);
  const changed = Object.keys(changesIn(form, settings));
  const kept: Kept = { id: form.loop?.id, settings, changed };
  draft?.change(changed.length > 0 ? JSON.stringify(kept) : '');
}

/** Forgets the draft, once the form is closed. */
export const dropDraft = () => draft?.change('');

/** What an earlier page left open, once. Until the loops have been read, the one that was edited is only missing. */
export function takeDraft(): Kept | undefined {
  if (left?.id && outside.loops.list.LOOPS.length === 0) return undefined;
  const kept = left;
  left = undefined;
  return kept;
}
