// The saves of a page that names its texts, so that the next save need only tell what has changed.
import { joinParts } from '../../../base/text-changes.ts';
import type { Written } from '../../../workspaces/stored.ts';
import type { BoardSaveAnswer } from '../../channels.ts';
import { type NamedSave, UNKNOWN_TEXT } from '../../named-save.ts';
import type { KanbanStore } from '../store/index.ts';

interface NamedText {
  name: string;
  text: string;
  baseGen: number | undefined;
  /** The answer to its save, once that has reached the disk. */
  landed?: Written;
}

const decoder = new TextDecoder();

export const asText = <T>(value: T | Uint8Array) => (value instanceof Uint8Array ? decoder.decode(value) : value);

export function createSaves(store: KanbanStore): (request?: Partial<NamedSave>) => BoardSaveAnswer {
  let last: NamedText | undefined;

  /** The value as if the page had sent all of its text; undefined when it has to do so. */
  function wholeValue({ value, changes }: Partial<NamedSave>) {
    if (!changes) return asText(value);
    return last?.name === changes.since ? joinParts(last.text, changes.parts) : undefined;
  }

  /**
   * The answer to a save that has reached the disk before. A page that closes repeats the save that it has no answer to
   * yet. As a conflict it would get its own board back.
   */
  function landedBefore(text: string, baseGen: number | undefined): Written | undefined {
    if (!last?.landed || last.baseGen !== baseGen || last.text !== text) return undefined;
    return store.ultimo()?.hash === last.landed.hash ? last.landed : undefined;
  }

  return (request = {}) => {
    const { baseGen, changes, textName } = request;
    const value = wholeValue(request);
    if (changes && value === undefined) return { ok: false, error: UNKNOWN_TEXT };
    if (!textName || typeof value !== 'string') return store.save({ ...request, value });
    const answer = landedBefore(value, baseGen) ?? store.save({ ...request, value });
    last = { name: textName, text: value, baseGen, landed: answer.ok ? answer : undefined };
    return answer;
  };
}
