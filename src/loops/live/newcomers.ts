// A workspace's folder may be a project that somebody downloaded, and its loops run commands and agents. Those that came
// along wait until the user has let their workspace in, and so do those that reach one which brought nothing. Their file
// tells nothing of it: on another computer they may be at work.
import { parseJsonList, textOf } from '../../base/json.ts';
import { sha256OfText } from '../../base/sha256.ts';
import { readStored, writeStored } from '../../base/storage.ts';
import { LOOPS_BEGUN_HERE } from '../../workspaces/exported-state.ts';
import { workspacesOn } from '../../workspaces/folder-moves.ts';
import type { Undecided } from '../../workspaces/newcomers/records.ts';
import type { LoopParts } from '../parts.ts';
import type { LoopPorts } from '../ports.ts';
import type { Loop } from '../records.ts';
import { folderOf, keyAfter, keyOf, wantedOf } from './merge.ts';
import type { Move } from './moves.ts';

/** The files of loops, as newcomers need them. */
interface Files {
  /** Whether the list holds what came with them, whose folders are there now. If not, it soon will. */
  hasLookedInto(newcomers: Undecided): boolean;
  /**
   * Reads again the files of those that the user has let in: they may lie behind a link, which is followed only then.
   */
  lookAgainInto(known: Undecided): void;
  /** Saves their loops. False also when the folder of one was away. */
  saveIn(newcomers: Undecided): Promise<boolean>;
}

/** What a loop has a shell and its agents do. It is kept whole, so that its paths follow the data root. */
function workOf(loop: Loop): unknown[] {
  const { name, task, gate, stopWhen, skills } = wantedOf(loop);
  return [name, task, gate, stopWhen, skills];
}

interface Begun {
  /** An earlier version has noted its hash alone, and one before that an empty text. */
  work: unknown[] | string;
  /** It was made here, and not only let run. */
  isOwn: boolean;
}

/** An entry as it was stored. An earlier version noted the key alone. */
function noted(entry: unknown): [key: string, begun: Begun] {
  const [key, work, isOwn] = Array.isArray(entry) ? entry : [entry];
  return [String(key), { work: Array.isArray(work) ? work : textOf(work), isOwn: isOwn === true }];
}

export function createNewcomers(
  LOOPS: Loop[],
  { newcomers, workspaces, repaint, storage }: LoopPorts,
  parts: LoopParts,
) {
  /** The loops that wait for the user, by id: one that was deleted may come back. */
  const unasked = new Set<string>();
  /**
   * The loops that were made here, or let run, where others wait. They go by folder and id, since a stranger may know an
   * id, and with their work, since he may write their file.
   */
  const begun = new Map(parseJsonList(readStored(storage, LOOPS_BEGUN_HERE))?.map(noted));

  /** Whether a loop that is found in the folder may be a stranger's. */
  const isForeign = (folder: string | null) => !newcomers.isTrusted(folder);

  /** The same where its workspace is gone: that may come back, or have been renamed just now. */
  const mayBeForeign = (folder: string | null) =>
    isForeign(folder) || (folder !== null && workspacesOn(workspaces(), folder).length === 0);

  const mustWait = ({ id, folder }: Loop) => unasked.has(id) && mayBeForeign(folder);

  function keep(): void {
    const entries = [...begun].map(([key, { work, isOwn }]) => [key, work, isOwn]);
    writeStored(storage, LOOPS_BEGUN_HERE, entries.length > 0 ? JSON.stringify(entries) : null);
  }

  const isOwn = (loop: Loop) => begun.get(keyOf(loop))?.isOwn === true;

  function note(loop: Loop, isMade = isOwn(loop)): void {
    begun.set(keyOf(loop), { work: workOf(loop), isOwn: isMade });
    keep();
  }

  const isIn = ({ workspaces, root }: Undecided, folder: string | null) =>
    folder ? workspacesOn(workspaces, folder).length > 0 : root;

  const waitingIn = (undecided: Undecided) =>
    LOOPS.filter((loop) => isIn(undecided, loop.folder) && loop.enabled && mustWait(loop));

  return {
    mustWait,
    made(loop: Loop): void {
      if (mayBeForeign(loop.folder)) note(loop, true);
    },
    /** Notes what somebody here has decided about a loop. */
    decide(loop: Loop, mayRun: boolean): void {
      if (mayRun) unasked.delete(loop.id);
      else if (isOwn(loop)) return;
      // One that was switched off goes on waiting: its file may come back as it was, and with it the switch.
      else if (mayBeForeign(loop.folder)) unasked.add(loop.id);
      if (mayRun && mayBeForeign(loop.folder)) note(loop);
      else if (begun.delete(keyOf(loop))) keep();
    },
    /** Looks at loops whose file was read: it may have brought them, or have changed them. */
    arrive(loops: readonly Loop[]): void {
      for (const loop of loops.filter(({ folder }) => isForeign(folder))) {
        const work = begun.get(keyOf(loop))?.work;
        const now = JSON.stringify(workOf(loop));
        if (work === '' || work === sha256OfText(now)) note(loop);
        else if (JSON.stringify(work) !== now) unasked.add(loop.id);
      }
      const waiting = loops.filter((loop) => loop.enabled && mustWait(loop));
      if (waiting.length > 0) newcomers.lookAgain(waiting.map(({ folder }) => folder));
    },
    /** Follows a folder that has moved, with what was begun there. */
    carry(move: Move): void {
      const entries = [...begun];
      begun.clear();
      for (const [key, entry] of entries) begun.set(keyAfter(move, key), entry);
      keep();
    },
    join({ hasLookedInto, lookAgainInto, saveIn }: Files): void {
      newcomers.add({
        describe(undecided) {
          if (!hasLookedInto(undecided)) return undefined;
          const { length } = waitingIn(undecided);
          return length > 0 ? [length === 1 ? 'Un bucle activo' : `${length} bucles activos`] : [];
        },
        async refuse(undecided) {
          for (const loop of waitingIn(undecided)) parts.list.switchLoop(loop, false);
          repaint();
          return saveIn(undecided);
        },
        welcome(known, wasAsked) {
          // Noted one by one: what reaches the folder later may have to wait again.
          if (wasAsked) {
            for (const loop of waitingIn(known)) {
              unasked.delete(loop.id);
              note(loop);
            }
          }
          // Not those of a folder without a workspace: it may have been renamed just now.
          const isOver = (folder: string | null) => isIn(known, folder) && !isForeign(folder);
          for (const key of begun.keys()) if (isOver(folderOf(key))) begun.delete(key);
          for (const { id, folder } of LOOPS) if (isOver(folder)) unasked.delete(id);
          keep();
          lookAgainInto(known);
          repaint();
        },
      });
    },
  };
}

export type Newcomers = ReturnType<typeof createNewcomers>;
