// What the main process may ask of the store, and what comes with each answer. The main process keeps no board, only its
// outline, which the store hands over whenever it has changed.

import type { Answer } from '../../../base/answer.ts';
import type { Written } from '../../../workspaces/stored.ts';
import type { BoardSaveAnswer, PhotoToKeep } from '../../channels.ts';
import { type BoardOutline, outlineOf } from '../../outline.ts';
import type { StoredBoardDocument } from '../../records.ts';
import { joinParts, type NamedSave, UNKNOWN_TEXT } from '../../text-changes.ts';
import { crearAlmacenKanban, type KanbanStore, type KanbanStoreOptions } from '../store/index.ts';

export interface Questions
  extends Pick<
    KanbanStore,
    'load' | 'loadUi' | 'saveUi' | 'leeRecuerdo' | 'purgaRecuerdo' | 'rebasa' | 'resincroniza'
  > {
  save(request?: Partial<NamedSave>): BoardSaveAnswer;
  guardaRecuerdo(photo?: PhotoToKeep): Answer;
  /** Whether the board is known as the files hold it now. Unless `mayLoad` is false, it is read again for that. */
  look(mayLoad: boolean): boolean;
}

export type Call = keyof Questions;

export interface Reply {
  answer: unknown;
  /** The board that the store has come to know since its last reply; null when there is none. */
  outline?: BoardOutline | null;
}

/** The last text that a page has given a name, and what became of its save. */
interface NamedText {
  name: string;
  text: string;
  baseGen: number | undefined;
  landed?: Written;
}

const decoder = new TextDecoder();

const asText = <T>(value: T | Uint8Array) => (value instanceof Uint8Array ? decoder.decode(value) : value);

export type Answerer = (call: Call, args: unknown[]) => Reply;

export function createAnswerer(options: KanbanStoreOptions): Answerer {
  let known: StoredBoardDocument | null | undefined;
  let news: Pick<Reply, 'outline'> = {};
  let named: NamedText | undefined;

  function follow(board: StoredBoardDocument | null): void {
    if (board !== known) news = { outline: board && outlineOf(board) };
    known = board;
  }

  function look(mayLoad: boolean): boolean {
    const last = store.ultimo();
    if (last) follow(last.value);
    return last !== undefined || (mayLoad && store.load().ok);
  }

  /** The value as if the page had sent all of its text; undefined when it has to do so. */
  function wholeValue({ value, changes }: Partial<NamedSave>) {
    if (!changes) return asText(value);
    return named?.name === changes.since ? joinParts(named.text, changes.parts) : undefined;
  }

  const store = crearAlmacenKanban({ ...options, alCargar: follow });

  /** A page that closes repeats the save that it has no answer to yet. As a conflict it would get its own board back. */
  function landedBefore(value: unknown, baseGen: number | undefined): Written | undefined {
    const isRepeat = named?.landed && named.baseGen === baseGen && named.text === value;
    return isRepeat && store.ultimo()?.gen === named?.landed?.gen ? named?.landed : undefined;
  }

  const questions: Questions = {
    ...store,
    look,
    guardaRecuerdo: (photo) => store.guardaRecuerdo(photo && { ...photo, json: asText(photo.json) }),
    save(request = {}) {
      const { baseGen, changes, textName } = request;
      const value = wholeValue(request);
      if (changes && value === undefined) return { ok: false, error: UNKNOWN_TEXT };
      const landed = textName ? landedBefore(value, baseGen) : undefined;
      const answer = landed ?? store.save({ ...request, value });
      if (textName && typeof value === 'string') {
        named = { name: textName, text: value, baseGen, landed: answer.ok ? answer : undefined };
      }
      if (answer.ok) look(false);
      return answer;
    },
  };

  return (call, args) => {
    const answer = (questions[call] as (...args: unknown[]) => unknown)(...args);
    const reply = { answer, ...news };
    news = {};
    return reply;
  };
}
