// What the user types stays in his browser and goes to the server a moment later, or before any key or click that may
// use it.
import { composerOf, createMessages } from './messages.ts';
import type { Parts } from './parts.ts';
import { ANYWHERE, type InputData, idOf, type Queue, VIEW_CHANGED } from './queue.ts';
import { isWaiting } from './rich-text.ts';
import { failure, marksOf, textOfFailure } from './state.ts';

const QUIET = 160;

const TOO_LONG =
  'El texto es demasiado largo para enviarlo de una vez. Está guardado en ⋯ › Borradores recuperados: envíalo por partes.';

export interface Edit {
  element: HTMLElement;
  /** The server's text when the user began. */
  base: unknown;
  sending?: Promise<unknown>;
  /** True when a message has taken all words along, and nobody has typed since. */
  isEmpty?: boolean;
}

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

export const isField = (element: unknown): element is Field =>
  element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement || element instanceof HTMLSelectElement;

export const isEditable = (element: unknown): element is HTMLElement =>
  isField(element) || (element instanceof HTMLElement && element.isContentEditable);

/** Where a field's caret stands; nothing where there is none. */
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
  const messages = createMessages(parts);
  const edits = new Map<string, Edit>();
  const timers = new Map<string, ReturnType<typeof setTimeout>>();
  /** The field in which an input method is at work. */
  let composed: Element | undefined;
  /**
   * Whether a word of an input method is under way, in this field or in any. The browser tells no end of one whose field
   * is gone.
   */
  const isComposing = (field = composed) => composed?.isConnected === true && field === composed;

  function clearTimer(id: string): void {
    clearTimeout(timers.get(id));
    timers.delete(id);
  }

  function schedule(id: string): void {
    clearTimer(id);
    timers.set(
      id,
      setTimeout(() => void flush(id).catch(() => {}), QUIET),
    );
  }

  /** Whether words, or a file, have yet to reach the server. */
  const isKept = (id: string) => edits.has(id) || messages.has(id) || isWaiting(view.nodes.get(id));

  /** Shows what the server has for the field: its user has done with it. */
  function release(id: string): void {
    const isOpen = messages.has(id) || isWaiting(view.nodes.get(id));
    if (!isOpen && view.editing.delete(id)) parts.connection.settled();
  }

  /** Says why words were refused, when it is for their length. They are a draft by now. */
  function explain(id: string, status?: number): void {
    if (status === 409) return;
    // The server's page has not changed, so no state comes that would put its own text there.
    view.restore(id);
    parts.tools.notice(TOO_LONG);
  }

  async function send(id: string, edit: Edit, data: InputData | (() => InputData)): Promise<void> {
    try {
      await parts.queue.enqueue(id, 'input', data, ANYWHERE);
    } catch (error) {
      const { status, isNotDispatched, hasActed } = marksOf(error);
      if (!hasActed) {
        edit.sending = undefined;
        if (!isNotDispatched) throw error;
        // What was typed since goes out by itself.
        if (edits.get(id) !== edit) return;
        parts.drafts.recover(id, edit);
        parts.connection.settled();
        explain(id, status);
        return;
      }
    }
    if (edits.get(id) !== edit) return;
    edits.delete(id);
    const { element } = edit;
    // A rich field keeps its caret for as long as somebody is in it.
    if (!(element.isContentEditable && document.activeElement === element)) release(id);
  }

  /** Sends what was typed into a field. `now`: the text as it stands, not as it will when its turn comes. */
  function flush(id: string, now = false): Promise<unknown> {
    clearTimer(id);
    const edit = edits.get(id);
    if (!edit || !state.isController) return Promise.resolve();
    const { element } = edit;
    // An edit on its way may have closed its field itself.
    if (!(element.isConnected || edit.sending)) parts.drafts.recover(id, edit);
    if (!element.isConnected || element === composed) return Promise.resolve();
    // A key may take the text away at the server, and what is typed meanwhile belongs to the next one.
    if (now) parts.queue.freeze(id);
    edit.sending ??= send(id, edit, now ? inputData(element) : () => inputData(element));
    return edit.sending;
  }

  /** Whether another tab has written there meanwhile. */
  function isOthers(id: string, { element, base }: Edit): boolean {
    const text = view.textOf(id);
    if (typeof text !== 'string' || text === '' || text === base) return false;
    return text !== (element as Field).value && !parts.queue.hasSent(id, text);
  }

  /** Notes that the field has something which no state may write over. */
  function keep(element: HTMLElement, more: Partial<Edit> = {}): void {
    const id = idOf(element);
    view.editing.add(id);
    const { base } = edits.get(id) ?? { base: view.textOf(id) };
    edits.set(id, { element, base, ...more });
  }

  /** Sends a message as Enter does. A button may say "Detener" by now, for the message before this one. */
  function sendMessage(
    composer: HTMLTextAreaElement,
    text: string,
    target: Element,
    event: string,
    data: InputData,
  ): ReturnType<Queue['enqueue']> {
    const isKey = target === composer;
    const pressing = messages.send(composer, text, state.context, isKey ? data : undefined);
    // The panel hears of a click all the same: it closes menus, and gives the composer the focus.
    if (!isKey) parts.queue.enqueue(composer.parentElement ?? '', event, data, ANYWHERE).catch(() => {});
    return pressing;
  }

  return {
    messages,
    all: (): ReadonlyMap<string, Edit> => edits,
    isComposing,
    compose(field?: Element): void {
      composed = field;
    },

    mark(element: HTMLElement): void {
      const id = idOf(element);
      if (!id) return;
      keep(element);
      schedule(id);
    },

    /** Keeps a field as it is while its message is on its way. */
    hold(element: HTMLElement, sending: Promise<unknown>): void {
      clearTimer(idOf(element));
      keep(element, { sending, isEmpty: true });
    },

    /** Ends that, unless somebody has typed there since. */
    letGo(id: string): void {
      if (!edits.get(id)?.isEmpty) return;
      edits.delete(id);
      release(id);
    },

    flush,
    explain,
    release,
    isKept,

    flushAll: () => Promise.all([...edits.keys()].map((id) => flush(id))),

    /**
     * Sends all text, then the key or click that may use it, without an answer in between. `words`: those that a message
     * consists of, if not of all that stands there.
     */
    async after(
      target: Element,
      event: string,
      data: InputData | (() => InputData),
      words?: () => string,
    ): ReturnType<Queue['enqueue']> {
      // Whoever acts has done with the text that he marked, and the focus may go where the page takes it.
      const isPress = event === 'click' || event === 'keydown';
      const key = typeof data === 'object' ? data.key : undefined;
      const objection = isPress && parts.uploads.objection(target, event, key, words);
      if (objection) throw failure(objection);
      // Not every browser ends a word of an input method for a press elsewhere.
      if (isPress && isComposing()) (document.activeElement as HTMLElement | null)?.blur();
      if (isPress && !isEditable(document.activeElement)) getSelection()?.removeAllRanges();
      for (const id of edits.keys()) flush(id, true).catch(() => {});
      const composer = state.isController && typeof data === 'object' ? composerOf(target, event, data) : undefined;
      const text = composer ? (words?.() ?? composer.value) : '';
      if (composer && text.trim() !== '') return sendMessage(composer, text, target, event, data as InputData);
      // The button that was to send them says "Detener" by now.
      if (words && !composer) throw failure(VIEW_CHANGED);
      // What was typed since the press is none of its business.
      const isLate = words !== undefined && composer?.value !== text;
      return isLate ? undefined : parts.queue.enqueue(target, event, data);
    },

    /**
     * Remembers the words that a press is to send, for one that has to wait until this tab has control. More may be
     * typed by then.
     */
    wordsFor(target: Element, event: string, data: InputData): (() => string) | undefined {
      const composer = composerOf(target, event, data);
      return composer ? messages.remember(composer) : undefined;
    },

    /** Sends what was typed while control was away. */
    resume(): void {
      const focused = document.activeElement;
      // Without this the server would take the user from there to where it believes him to be. Where he does not write,
      // it may be ahead of him, in a field that his last key has opened.
      if (isEditable(focused) && idOf(focused))
        parts.queue.enqueue(focused, 'focusin', selectionOf(focused)).catch(() => {});
      for (const [id, edit] of edits) {
        edit.sending = undefined;
        if (isOthers(id, edit)) {
          parts.drafts.recover(id, edit);
          view.restore(id);
        } else schedule(id);
      }
    },

    pause(): void {
      for (const id of [...timers.keys()]) clearTimer(id);
    },

    drop(id: string): void {
      clearTimer(id);
      edits.delete(id);
      view.editing.delete(id);
      parts.uploads.loosen(id);
    },

    clear(): void {
      this.pause();
      edits.clear();
      messages.clear();
      view.editing.clear();
      parts.uploads.loosen();
      composed = undefined;
    },

    tell(error: unknown): void {
      const { isStale, isTold } = marksOf(error);
      if (!isStale && !isTold) parts.tools.warn(textOfFailure(error));
    },
  };
}

export type Edits = ReturnType<typeof createEdits>;
