// What the main process may ask of the store, and what comes with each answer. The main process keeps no board, only its
// outline, which the store hands over whenever it has changed.

import type { Answer } from '../../../base/answer.ts';
import type { BoardSaveAnswer, PhotoToKeep } from '../../channels.ts';
import type { NamedSave } from '../../named-save.ts';
import { type BoardOutline, outlineOf } from '../../outline.ts';
import type { StoredBoardDocument } from '../../records.ts';
import { crearAlmacenKanban, type KanbanStore, type KanbanStoreOptions } from '../store/index.ts';
import { asText, createSaves } from './saves.ts';

export interface Questions
  extends Pick<
    KanbanStore,
    'load' | 'news' | 'hasNews' | 'loadUi' | 'saveUi' | 'leeRecuerdo' | 'purgaRecuerdo' | 'rebasa' | 'resincroniza'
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

export type Answerer = (call: Call, args: unknown[]) => Reply;

export function createAnswerer(options: KanbanStoreOptions): Answerer {
  let known: StoredBoardDocument | null | undefined;
  let news: Pick<Reply, 'outline'> = {};

  function follow(board: StoredBoardDocument | null): void {
    if (board !== known) news = { outline: board && outlineOf(board) };
    known = board;
  }

  function look(mayLoad: boolean): boolean {
    const last = store.ultimo();
    if (last) follow(last.value);
    return last !== undefined || (mayLoad && store.isReadable());
  }

  const store = crearAlmacenKanban({ ...options, alCargar: follow });
  const saveText = createSaves(store);
  const questions: Questions = {
    ...store,
    look,
    guardaRecuerdo: (photo) => store.guardaRecuerdo(photo && { ...photo, json: asText(photo.json) }),
    save(request) {
      const answer = saveText(request);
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
