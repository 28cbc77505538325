// Text that can no longer reach the place where it was typed. It is kept to be copied, and never sent anywhere else.
import { type Edit, isField } from './edits.ts';
import type { Parts } from './parts.ts';

const SAVED = 'El texto de la vista anterior está guardado en Borradores recuperados (F10).';

/** The types of the fields that somebody writes into: no password, and nothing that is chosen. */
const WORDS = /^(text|textarea|search|url|email|tel)$/;

/** A rich field's text with its line breaks. The field may be gone from the page, and has no lines then. */
function linesOf(field: HTMLElement): string {
  const copy = field.cloneNode(true) as HTMLElement;
  document.body.append(copy);
  // biome-ignore lint/performance/useDomNodeTextContent: with its line breaks
  const { innerText } = copy;
  copy.remove();
  return innerText;
}

export function createDrafts(parts: Parts) {
  function textOf({ element }: Edit): string {
    if (!isField(element)) return linesOf(element);
    return WORDS.test(element.type) ? element.value : '';
  }

  /** Keeps a text if it has words: a rich field that has been emptied still has a line. */
  function keep(text: string): boolean {
    const hasWords = text.trim() !== '';
    if (hasWords) parts.tools.addDraft(text);
    return hasWords;
  }

  function recover(text: string): void {
    if (keep(text)) parts.tools.notice(SAVED);
  }

  return {
    recoverText: recover,

    recover(id: string, edit: Edit): void {
      if (parts.edits.all().get(id) !== edit) return;
      parts.edits.drop(id);
      recover(textOf(edit));
    },

    /** Keeps all that has not arrived: the server has begun anew, and no field is what it was. */
    preserve(): void {
      parts.state.generation++;
      parts.gestures.forget();
      const texts = [...[...parts.edits.all().values()].map(textOf), parts.ahead.take()];
      const saved = texts.map(keep);
      parts.edits.clear();
      if (saved.includes(true)) parts.tools.show();
    },
  };
}

export type Drafts = ReturnType<typeof createDrafts>;
