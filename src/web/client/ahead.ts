// Letters for a field that a key has just opened, typed before it has the focus in this tab. They go to the server one by
// one, and what the line has lost goes once more when it is back.
import { isEditable } from './edits.ts';
import type { Parts } from './parts.ts';
import type { InputData } from './queue.ts';
import { marksOf } from './state.ts';

interface Letter {
  data: InputData;
  hasLeft?: boolean;
}

export function createAhead(parts: Parts) {
  const { state, host } = parts;
  /** Those that have not surely arrived. */
  let letters: Letter[] = [];

  function forget(letter: Letter): void {
    letters = letters.filter((one) => one !== letter);
  }

  async function send(letter: Letter): Promise<void> {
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
      // Something before them was refused. Much later they would go into any field.
      else if (state.isController && letters.includes(letter)) parts.drafts.recoverText(take());
      throw error;
    }
  }

  function take(): string {
    const text = letters.map(({ data }) => data.key).join('');
    letters = [];
    // A single key with the focus nowhere was for no text.
    return text.trim().length > 1 ? text : '';
  }

  return {
    isEmpty: () => letters.length === 0,
    /** The words that have not arrived, for whoever keeps them from now on. */
    take,

    async type(data: InputData): Promise<void> {
      const letter: Letter = { data };
      letters.push(letter);
      if (state.isController) await send(letter);
      else await parts.control.ensure(true);
    },

    /** Control is back. `hasActed`: so has the input that was on its way when it was lost. */
    resume(hasActed: boolean): void {
      letters = letters.filter(({ hasLeft }) => !(hasLeft && hasActed)).map(({ data }) => ({ data }));
      if (!isEditable(parts.connection.focused())) parts.drafts.recoverText(take());
      for (const letter of letters) send(letter).catch(parts.edits.tell);
    },
  };
}

export type Ahead = ReturnType<typeof createAhead>;
