// Messages on their way. Their composer is empty from the moment they leave, so nothing that is typed next mixes with
// them. What the server does not take comes back before it.
import type { Parts } from './parts.ts';
import { ANYWHERE, type InputData, idOf, type Queue } from './queue.ts';
import { failure } from './state.ts';

/** The fields that a sent message leaves empty. A card's title has one line, too, but goes with its field. */
const COMPOSER = 'textarea[rows="1"]:not(.kb-inline-title)';

const NOT_SENT = 'Tu mensaje no ha salido. Vuelve a estar en su campo.';
const CHANGED = 'Tu mensaje no ha salido, porque su campo ha cambiado.';

/** Marks the view while a message is on its way. The style sheet tells the user after a moment. */
const SENDING = 'data-sending';

export interface Message {
  node: string;
  text: string;
  /** True once its press has gone to the server, which may have taken it. */
  hasLeft?: boolean;
  /** True when it is not to be sent any more, and goes back to its field. */
  isBack?: boolean;
  /** True once the server has its words in the field. */
  isThere?: boolean;
}

const ENTER = { key: 'Enter', code: 'Enter' };

/** The composer that a press sends the words of. */
export function composerOf(target: Element, event: string, { key, shiftKey }: InputData) {
  const isKey = event === 'keydown' && key === 'Enter' && !shiftKey && target.matches(COMPOSER);
  if (isKey) return target as HTMLTextAreaElement;
  const button = event === 'click' ? target.closest('.sendBtn:not(.stop)') : undefined;
  return button?.closest('.panel')?.querySelector<HTMLTextAreaElement>(COMPOSER);
}

export function createMessages(parts: Parts) {
  const { view } = parts;
  /** All that the server has not surely taken, in the order in which it was sent. */
  let leaving: Message[] = [];
  /** How much has left each field, from the beginning of what stood there, and has not come back. */
  const lengths = new WeakMap<Element, number>();
  const lengthOf = (field: Element) => lengths.get(field) ?? 0;

  /** What changes a field in which an input method is at work. */
  let late: (() => void)[] = [];

  /** What has come back into the empty field that its writer is in. Until he touches it, he may not know of that. */
  let unread: { field: Element; words: string } | undefined;

  const has = (node: string) => leaving.some((message) => message.node === node);

  const markView = () =>
    parts.host.toggleAttribute(
      SENDING,
      leaving.some(({ isBack }) => !isBack),
    );

  function forget(message: Message): void {
    leaving = leaving.filter((one) => one !== message);
    markView();
    if (!has(message.node)) parts.edits.letGo(message.node);
  }

  /** Writes a field's text, whose beginning is another one. The caret stays where it is in the rest. */
  function write(field: HTMLTextAreaElement, value: string): void {
    const { selectionStart, selectionEnd } = field;
    const grown = value.length - field.value.length;
    field.value = value;
    lengths.set(field, lengthOf(field) - grown);
    if (document.activeElement !== field) return;
    field.setSelectionRange(Math.max(0, selectionStart + grown), Math.max(0, selectionEnd + grown));
  }

  /** Puts words before what has been typed since, or among the drafts when their field is gone. */
  function putBack(node: string, messages: Message[]): void {
    const words = messages.map(({ text }) => text).join('\n');
    const field = view.nodes.get(node);
    if (!(field instanceof HTMLTextAreaElement && field.isConnected)) {
      parts.edits.letGo(node);
      parts.drafts.recoverText(words);
      return;
    }
    const { value } = field;
    write(field, value === '' ? words : `${words}\n${value}`);
    if (value === '' && document.activeElement === field) unread = { field, words };
    // What stands there as it does here needs no word of this.
    if (value === '' && messages.length === 1 && messages[0]?.isThere) parts.edits.letGo(node);
    else parts.edits.mark(field);
  }

  /** Does what has waited for the end of an input method's work, and gives the fields back what was not sent. */
  function catchUp(): void {
    markView();
    if (parts.edits.isComposing()) return;
    for (const change of late) change();
    late = [];
    const back = leaving.filter(({ isBack }) => isBack);
    leaving = leaving.filter(({ isBack }) => !isBack);
    for (const node of new Set(back.map((message) => message.node))) {
      putBack(
        node,
        back.filter((message) => message.node === node),
      );
    }
  }

  /**
   * Gives a message back that was not taken, with those behind it: what comes next in its field would be sent together
   * with it.
   */
  function giveBack({ node }: Message): void {
    for (const message of leaving) if (message.node === node) message.isBack = true;
    catchUp();
  }

  return {
    has,
    catchUp,

    /** Notes that the user has placed his caret, and sees what stands there. */
    read(): void {
      unread = undefined;
    },

    /** Puts what has just been typed on a line of its own, if its writer may not know of the message before it. */
    part(field: HTMLElement): void {
      const { words = '' } = unread?.field === field ? unread : {};
      unread = undefined;
      if (words === '' || !(field instanceof HTMLTextAreaElement)) return;
      const part = () => {
        const isBehind = field.value.startsWith(words) && field.value !== words;
        if (isBehind) field.setRangeText('\n', words.length, words.length, 'preserve');
      };
      if (parts.edits.isComposing(field)) late.push(part);
      else part();
    },

    /**
     * Remembers what stands in a field. The answer tells, when it is asked, what of that has not left since, with what has
     * come back before it.
     */
    remember(field: HTMLTextAreaElement): () => string {
      const { value } = field;
      const before = lengthOf(field);
      return () => {
        const left = lengthOf(field) - before;
        const words = left < 0 ? field.value.slice(0, -left) + value : value.slice(left);
        if (field.value.startsWith(words)) return words;
        // A phone's keyboard corrects the last word as the key goes down. Any other text is not this user's.
        if (parts.edits.all().has(idOf(field))) return field.value;
        throw failure(CHANGED);
      };
    },

    /** Sends words from the beginning of a field, and the key that sends them on there. */
    send(
      field: HTMLTextAreaElement,
      text: string,
      context: string,
      key: InputData = ENTER,
    ): ReturnType<Queue['enqueue']> {
      const node = idOf(field);
      const message = { node, text };
      unread = undefined;
      const typed = { value: text, selectionStart: text.length, selectionEnd: text.length };
      parts.queue.freeze(node);
      // The server tells what becomes of the text that it was sent last, so this goes along in any case.
      parts.queue.enqueue(field, 'input', typed, ANYWHERE, message).catch(() => {});
      leaving.push(message);
      markView();
      const pressing = parts.queue.enqueue(field, 'keydown', key, context, message);
      const cut = () => write(field, field.value.slice(text.length));
      if (parts.edits.isComposing(field)) late.push(cut);
      else cut();
      parts.edits.hold(field, pressing);
      if (field.value !== '') parts.edits.mark(field);
      return pressing;
    },

    /** Ends a message whose press has acted. `left`: what its field holds at the server, if not all of it. */
    settle(message: Message, left = message.text): void {
      if (!leaving.includes(message)) return;
      view.texts.set(message.node, left);
      if (left === '' || !view.nodes.get(message.node)?.isConnected) {
        forget(message);
        return;
      }
      Object.assign(message, { text: left, isThere: true });
      giveBack(message);
    },

    /** Ends a message whose press did not act. */
    giveBack(message: Message): void {
      if (leaving.includes(message)) giveBack(message);
    },

    /** Ends a message whose words were refused: they have no place there. */
    refuse(message: Message, status?: number): void {
      if (!leaving.includes(message)) return;
      forget(message);
      parts.drafts.recoverText(message.text);
      parts.edits.explain(message.node, status);
    },

    /** Learns what became of messages when control was lost. `isKnown`: the last one that left may have been taken. */
    learn(isKnown: boolean): void {
      for (const message of leaving) {
        const { node, text, hasLeft, isThere } = message;
        const now = view.textOf(node);
        // Another tab may have sent what stood there.
        const isTaken = now !== text && (isThere || (hasLeft && isKnown));
        if (!isTaken) continue;
        if (typeof now === 'string') view.texts.set(node, now);
        forget(message);
      }
      const hasField = leaving.some(({ node }) => view.nodes.get(node)?.isConnected);
      for (const message of leaving) message.isBack = true;
      catchUp();
      if (hasField) parts.tools.notice(NOT_SENT);
    },

    all: (): readonly Message[] => leaving,
    clear(): void {
      leaving = [];
      late = [];
      markView();
    },
  };
}
