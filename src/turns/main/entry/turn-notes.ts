// What is known of each chat's turn while no page has stored its end. It stands in the profile, because the application
// may end at any moment, and the agent is then told what it had already done.
import { join } from 'node:path';
import { ACCIONES_INCOMPLETAS } from '../../../accounts/failures/external-kill.ts';
import type { RunProgress } from '../../../agents/records.ts';
import { joinedActions } from '../../../agents/unfinished.ts';
import { type Fields, numberOf, recordsOf, textOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { writeCacheText } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { dataRoot } from '../../../workspaces/main/index.ts';
import type { LeftTurn } from '../../records.ts';

const FILE_CAP = 16 * MiB;
const ACTIONS_LENGTH_MAX = 6000;

/** How the drivers and the direct tools begin to tell of what can change something. */
const ACTION = /^(?:Running|Editing|Writing|Using|Delegating|Consulting|Opening|Securing|Deleting)\b/;

export interface TurnNote extends Pick<LeftTurn, 'reqId' | 'convId' | 'startedAt' | 'model' | 'actions'> {
  /** The fingerprint of the message that the turn answers. */
  task: string;
  /** The hashes of directives, as in `RunProgress`. */
  quoted: string[];
  /** Nobody else read the chat then, so that its session may hold the whole vault. */
  isPrivate?: boolean;
  /** For a pass: its loop has heard how it ended, and keeps that itself. */
  isAnswered?: boolean;
}

export interface TurnNotes {
  /** The notes that the last start of the application left. */
  read(): TurnNote[];
  write(notes: TurnNote[]): void;
}

const textsIn = (list: unknown) => (Array.isArray(list) ? list.map(textOf).filter(Boolean) : []);

/** What the agent is doing of that, the newest last. */
export const actionsIn = ({ summary = '', label = '', beside = [] }: RunProgress) =>
  [...beside, summary || label].filter((told) => ACTION.test(told));

/**
 * The newest actions that fit, each once, and the mark that there may be more: an agent that is cut had no time to
 * tell.
 */
export function withOpenEnd(actions: readonly string[]): string[] {
  const known = joinedActions(actions).filter((action) => action !== ACCIONES_INCOMPLETAS);
  let length = 0;
  const tooFar = known.findLastIndex((action) => {
    length += action.length;
    return length > ACTIONS_LENGTH_MAX;
  });
  return known.length > 0 ? [...known.slice(tooFar + 1), ACCIONES_INCOMPLETAS] : [];
}

export function createTurnNotes({ services: { fs }, profile }: MainContext): TurnNotes {
  const file = join(profile, 'turnos-en-curso.json');
  const stored = () => recordsOf(readJsonBounded(fs, file, FILE_CAP));
  /** A copied data root has the same chats, and has done none of this. */
  const isOfRoot = ({ root }: Fields) => root === undefined || root === dataRoot.rootId;
  let ofOthers: Fields[] | undefined;
  let written = '';
  return {
    read: () =>
      stored()
        .filter(isOfRoot)
        .map((note) => ({
          reqId: textOf(note.reqId),
          convId: textOf(note.convId),
          model: textOf(note.model) || undefined,
          task: textOf(note.task),
          startedAt: numberOf(note.startedAt),
          actions: textsIn(note.actions),
          quoted: textsIn(note.quoted),
          isPrivate: note.isPrivate === true || undefined,
          isAnswered: note.isAnswered === true || undefined,
        }))
        .filter(({ reqId, convId }) => reqId && convId),
    write(notes) {
      ofOthers ??= stored().filter((note) => !isOfRoot(note));
      const text = JSON.stringify([...ofOthers, ...notes.map((note) => ({ ...note, root: dataRoot.rootId }))]);
      if (text !== written) writeCacheText(fs, file, text);
      written = text;
    },
  };
}
