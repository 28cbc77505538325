import { attemptAsync } from '../../base/answer.ts';
import { openEditor } from '../../rules/page/index.ts';
import { showToast } from '../../ui/page/index.ts';
import type { Scope } from '../cards.ts';
import type { PromptKind } from '../channels.ts';
import { paintPrompts, renderPromptsList } from './list.ts';
import { outside } from './outside.ts';

const TEXT = 'Prompt';
const SAVE = 'Save';
const NOTES = { active: 'Active prompt — takes effect on new runs.', saved: 'Saved prompt.' };
const FAILED = 'Could not save prompt.';
const BOTH_KEPT = 'Guardado. Alguien había cambiado este prompt mientras escribías: su texto está en ';
const BOTH_KEPT_MS = 8000;

export const draftId = ({ id }: Scope, file: string, kind: PromptKind) => `prompt:${kind}:${id}:${file}`;

export function showPromptModal(title: string, text: string, scope: Scope, file: string, kind: PromptKind): void {
  async function save([content = '']: string[], [before = '']: string[]): Promise<boolean> {
    const answer = await attemptAsync(() => outside.api.promptSave(scope.folder, title, content, kind, file, before));
    if (!answer?.ok) {
      showToast(FAILED);
      return false;
    }
    if (answer.kept) showToast(`${BOTH_KEPT}«${answer.kept}».`, BOTH_KEPT_MS);
    return true;
  }

  openEditor({
    id: draftId(scope, file, kind),
    heading: title,
    fields: [{ label: TEXT, text, isLong: true }],
    note: NOTES[kind],
    button: SAVE,
    save,
    onClose() {
      paintPrompts();
      void renderPromptsList();
    },
  });
}
