// How many units of work a task asks for.
import { textOf } from '../../base/json.ts';
import { beginningOf } from '../../base/prose.ts';
import type { CardBoard } from '../../board/card-board.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import { taskText } from '../wait-answers.ts';

const ORIGIN_MAX = 80;

/** What a long plan remembers of the task that opened it. Its end is trimmed, as that of a stored one is. */
export const originOf = (task: string) => beginningOf(task, ORIGIN_MAX).trimEnd();

/**
 * How many units a card asks for, 0 for none. A number in its title counts only when the whole card asks for the same.
 */
export function unitsOfCard(title: string, body: string): number {
  const { objetivoContable } = PLAN_LARGO;
  const titled = objetivoContable(title);
  if (!titled) return objetivoContable(`${title}: ${body}`)?.total ?? 0;
  return objetivoContable(`${title} ${body}`)?.total === titled.total ? titled.total : 0;
}

/** What was last read of a card or a message, for as long as its words are the same. */
function createMemory<Value>() {
  const known = new WeakMap<object, { words: readonly string[]; value: Value }>();
  return (of: object, words: readonly string[], read: () => Value): Value => {
    const last = known.get(of);
    if (last && words.every((text, at) => text === last.words[at])) return last.value;
    const value = read();
    known.set(of, { words, value });
    return value;
  };
}

/**
 * Reads how many units a card or a message asks for, and remembers it: each is asked several times in a turn, and
 * reading a long task takes milliseconds.
 */
export function createAskedUnits(board: CardBoard) {
  const cards = createMemory<{ origen: string; units: number }>();
  const tasks = createMemory<number>();
  return {
    ofCard(card: KanbanCard) {
      const [title, content] = [textOf(card.title).trim(), textOf(card.content)];
      return cards(card, [title, content], () => {
        const body = board.kbText(content);
        return { origen: `${title}: ${body}`, units: unitsOfCard(title, body) };
      });
    },
    unitsOf(task: ChatMessage): number {
      const text = taskText(task);
      return tasks(task, [text], () => PLAN_LARGO.objetivoContable(text)?.total ?? 0);
    },
  };
}

export type AskedUnits = ReturnType<typeof createAskedUnits>;
