// Letters for a field that a key or the menu is just opening, typed before it has the focus in this tab. They wait for it
// here. Those that something else comes after go to the server as keys, and what the line has lost goes once more when it
// is back.
import { isEditable } from './edits.ts';
import type { Parts } from './parts.ts';
import type { InputData } from './queue.ts';
import { marksOf } from './state.ts';

interface Letter {
  data: InputData;
  /** True once it stands in the row of what goes to the server. */
  isSent?: boolean;
  hasLeft?: boolean;
  /** The last press before it that had to wait for control, by its number. */
  after: number;
}

const textOf = (letters: Letter[]) => letters.map(({ data }) => data.key).join('');

export function createAhead(parts: Parts) {
  const { state, host } = parts;
  /** The letters that have not surely arrived. */
  let letters: Letter[] = [];
  /** The field from which a shortcut, or a choice in the menu, may be taking the focus elsewhere. */
  let left: Element | undefined;
  /** How many presses and choices have had to wait for control, and which of them was the last to act. */
  let pressed = 0;
  let acted = 0;
  /** The last one that may lead elsewhere. */
  let leading = 0;
  /** Whether something waits for control, and where the server's focus is now says nothing of where that leads. */
  const isHeld = () => leading > acted;
  /** Whether the letter was typed after a press that still waits. It may not go ahead of that. */
  const isWaiting = ({ after }: Letter) => after > acted;

  function forget(letter: Letter): void {
    letters = letters.filter((one) => one !== letter);
  }

  async function send(letter: Letter): Promise<void> {
    letter.isSent = true;
    const leave = () => {
      letter.hasLeft = true;
      return letter.data;
    };
    try {
      await parts.edits.after(host.firstElementChild as Element, 'keydown', leave);
      forget(letter);
    } catch (error) {
      const { isNotDispatched, hasActed } = marksOf(error);
      if (isNotDispatched || hasActed) forget(letter);
      // Something before these letters was refused. Much later they would go into any field.
      else if (state.isController && letters.includes(letter)) parts.drafts.recoverText(take(), true);
      throw error;
    }
  }

  function take(): string {
    const text = textOf(letters);
    letters = [];
    // A single key with the focus nowhere was for no text.
    return text.trim().length > 1 ? text : '';
  }

  /** Sends the letters that wait, so that whatever the user does now comes after them. */
  function flush(): void {
    for (const letter of letters) if (!(letter.isSent || isWaiting(letter))) send(letter).catch(parts.edits.tell);
  }

  /** Leaves the field without a word to the server, so that no key that follows is for what stands there. */
  function stepOut(): void {
    state.isApplying = true;
    (document.activeElement as HTMLElement | null)?.blur();
    state.isApplying = false;
  }

  async function type(data: InputData): Promise<void> {
    letters.push({ data, after: pressed });
    if (state.isController) return;
    if (left === document.activeElement) stepOut();
    await parts.control.ensure(true);
  }

  /** Whether what the user types is for where his last key or choice leads: the focus has gone nowhere else since. */
  function isLeaving(): boolean {
    const { activeElement, body } = document;
    return (state.isController || isHeld()) && left !== undefined && (activeElement === left || activeElement === body);
  }

  /** Does what the user has pressed, once this tab may: between what he typed before and what he types from now on. */
  async function inTurn<Answer>(act: () => Promise<Answer>): Promise<Answer> {
    const turn = ++pressed;
    try {
      if (!parts.control.isFresh()) await parts.control.ensure(true);
      return act();
    } finally {
      acted = turn;
    }
  }

  return {
    flush,
    type,
    isLeaving,
    inTurn,
    /** Notes that something comes now. The answer tells, when it is asked, whether a press before it still waits. */
    follow(): () => boolean {
      const after = pressed;
      return () => after > acted;
    },
    /** Takes words that have come whole: pasted, dictated or composed. */
    write(words: string): void {
      for (const key of words) type({ key }).catch(parts.edits.tell);
    },
    /** Notes that the user has pressed a shortcut in a text. What he types next is for where that leads. */
    leave(field: Element): void {
      if (parts.connection.isBehind()) left = field;
    },
    /** Notes that the user has turned to a field of his own choice. What he types next is for that. */
    stay(): void {
      left = undefined;
    },

    /**
     * Does in its turn what the user has chosen or pressed. What he types from now on is for where that leads, and for no
     * field when it leads nowhere.
     */
    async lead<Answer>(choice: () => Promise<Answer>): Promise<Answer> {
      left = document.activeElement ?? undefined;
      leading = pressed + 1;
      try {
        return await inTurn(choice);
      } catch (error) {
        left = undefined;
        parts.drafts.recoverText(take(), true);
        throw error;
      }
    },
    isHeld,
    isEmpty: () => letters.length === 0,
    /** Whether a space would go on with the letters. Any other space presses something. */
    isWriting: () => letters.some(({ isSent }) => !(isSent && state.isController)),
    /** Hands over the words that have not arrived, to whoever keeps them from now on. */
    take,

    /** Takes the last letter back. False when there is none here, or something was pressed since. */
    shorten(): boolean {
      const last = letters.at(-1);
      if (!last || last.isSent || last.after < pressed) return false;
      forget(last);
      return true;
    },

    /** Puts the letters into the field that the user's last key has opened. The view shows it now. */
    arrive(): void {
      left = undefined;
      if (!isEditable(document.activeElement)) {
        flush();
        return;
      }
      const waiting = letters.filter(({ isSent }) => !isSent);
      letters = letters.filter(({ isSent }) => isSent);
      if (waiting.length > 0) document.execCommand('insertText', false, textOf(waiting));
    },

    /**
     * Sends once more what has not arrived: control is back. `hasActed`: so has the input that was on its way when it
     * was lost.
     */
    resume(hasActed: boolean): void {
      const kept = letters.filter(({ hasLeft }) => !(hasLeft && hasActed));
      const later = kept.filter(isWaiting);
      letters = kept.filter((letter) => !isWaiting(letter)).map(({ data, after }) => ({ data, after }));
      if (!isEditable(parts.connection.focused())) parts.drafts.recoverText(take(), true);
      for (const letter of letters) send(letter).catch(parts.edits.tell);
      letters.push(...later);
    },
  };
}

export type Ahead = ReturnType<typeof createAhead>;
