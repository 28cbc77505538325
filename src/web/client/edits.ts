// What the user types stays in his browser and goes to the server a moment later, or before any key or click that may
// use it.
import type { Parts } from './parts.ts';
import { type InputData, idOf, type Queue } from './queue.ts';
import { marksOf, textOfFailure } from './state.ts';

const QUIET = 160;

/** Text belongs to its field, whatever has opened over it meanwhile. */
export const ANYWHERE = '';

export interface Edit {
  element: HTMLElement;
  sending?: Promise<unknown>;
}

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

export const isField = (element: unknown): element is Field =>
  element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement || element instanceof HTMLSelectElement;

export const isEditable = (element: unknown): element is HTMLElement =>
  isField(element) || (element instanceof HTMLElement && element.isContentEditable);

/** Where its caret stands; nothing where there is none. */
export function selectionOf(element: Element): InputData {
  if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)) return {};
  const { selectionStart, selectionEnd } = element;
  return selectionStart === null || selectionEnd === null ? {} : { selectionStart, selectionEnd };
}

export function inputData(element: Element): InputData {
  if (isField(element)) {
    const isCheck = element instanceof HTMLInputElement && /^(checkbox|radio)$/.test(element.type);
    return {
      value: element.value,
      ...selectionOf(element),
      ...(isCheck && { checked: element.checked }),
      ...(element instanceof HTMLSelectElement && { selectedIndex: element.selectedIndex }),
    };
  }
  return element instanceof HTMLElement && element.isContentEditable ? { html: element.innerHTML } : {};
}

export function createEdits(parts: Parts) {
  const { state, view } = parts;
  const edits = new Map<string, Edit>();
  const timers = new Map<string, ReturnType<typeof setTimeout>>();
  let isComposing = false;

  function clearTimer(id: string): void {
    clearTimeout(timers.get(id));
    timers.delete(id);
  }

  function schedule(id: string): void {
    clearTimer(id);
    if (!isComposing)
      timers.set(
        id,
        setTimeout(() => void flush(id).catch(() => {}), QUIET),
      );
  }

  /** The user has done with the field, and what the server has for it may show. */
  function release(id: string): void {
    if (view.editing.delete(id)) parts.connection.settled();
  }

  async function send(id: string, edit: Edit, data: InputData | (() => InputData)): Promise<void> {
    try {
      await parts.queue.enqueue(id, 'input', data, ANYWHERE);
      if (edits.get(id) !== edit) return;
      edits.delete(id);
      const { element } = edit;
      // A rich field keeps its caret for as long as somebody is in it.
      if (!(element.isContentEditable && document.activeElement === element)) release(id);
    } catch (error) {
      edit.sending = undefined;
      if (marksOf(error).isNotDispatched) parts.drafts.recover(id, edit);
      else throw error;
    }
  }

  /** `now`: the text as it stands, not as it will when its turn comes. */
  function flush(id: string, now = false): Promise<unknown> {
    clearTimer(id);
    const edit = edits.get(id);
    if (!edit || isComposing || !state.isController) return Promise.resolve();
    if (!edit.element.isConnected) {
      parts.drafts.recover(id, edit);
      return Promise.resolve();
    }
    // A key may take the text away at the server, and what is typed meanwhile belongs to the next one.
    if (now) parts.queue.freeze(id);
    const { element } = edit;
    edit.sending ??= send(id, edit, now ? inputData(element) : () => inputData(element));
    return edit.sending;
  }

  return {
    all: (): ReadonlyMap<string, Edit> => edits,
    isComposing: () => isComposing,
    compose(active: boolean): void {
      isComposing = active;
    },

    mark(element: HTMLElement): void {
      const id = idOf(element);
      if (!id) return;
      view.editing.add(id);
      edits.set(id, { element });
      schedule(id);
    },

    flush,
    release,

    flushAll: () => Promise.all([...edits.keys()].map((id) => flush(id))),

    /** Text first, then the key or click that may use it, without an answer in between. */
    after(target: Element, event: string, data: InputData): ReturnType<Queue['enqueue']> {
      // Whoever acts has done with the text that he marked, and the focus may go where the page takes it.
      const isPress = event === 'click' || event === 'keydown';
      // Not every browser ends a word of an input method for a press elsewhere.
      if (isPress && isComposing) (document.activeElement as HTMLElement | null)?.blur();
      if (isPress && !isEditable(document.activeElement)) getSelection()?.removeAllRanges();
      for (const id of edits.keys()) flush(id, true).catch(() => {});
      return parts.queue.enqueue(target, event, data);
    },

    /** Control is back: what was typed meanwhile goes out. */
    resume(): void {
      const focused = document.activeElement;
      // Or the server would take the user from there to where it believes him to be.
      if (focused && idOf(focused)) parts.queue.enqueue(focused, 'focusin', selectionOf(focused)).catch(() => {});
      for (const [id, edit] of edits) {
        edit.sending = undefined;
        if (edit.element.isConnected) schedule(id);
      }
    },

    pause(): void {
      for (const id of [...timers.keys()]) clearTimer(id);
    },

    drop(id: string): void {
      clearTimer(id);
      edits.delete(id);
      view.editing.delete(id);
    },

    clear(): void {
      for (const id of [...edits.keys()]) this.drop(id);
      this.pause();
      view.editing.clear();
      isComposing = false;
    },

    tell(error: unknown): void {
      const { isStale, isTold } = marksOf(error);
      if (!isStale && !isTold) parts.tools.notice(textOfFailure(error));
    },
  };
}

export type Edits = ReturnType<typeof createEdits>;
