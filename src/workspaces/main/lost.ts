// The profile remembers a data root by its path and its id. A folder at that path is not proof enough: the mount point
// of a drive that is away looks like an empty root, and work that went in there would be hidden when the drive is back.
import { codeOf } from '../../base/answer.ts';
import { isAbsence } from '../../base/main/status.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { zuvRootPointer } from './adopt.ts';
import { holdsWork } from './marks.ts';
import { noteRootMoved } from './moves.ts';
import { POINTER_CAP, readNote } from './notes.ts';
import { ensureRootId, idOf, knownRootPath, lastRootId } from './root-id.ts';

export interface RootEvidence {
  /** What stands at the recorded path. "unreachable": its status fails for another reason than absence. */
  folder: 'there' | 'absent' | 'unreachable';
  /** The id that lies in the folder, or empty. */
  id: string;
  holdsWork: boolean;
  /** The id that the profile saw last, and where; empty when it saw none. */
  lastId: string;
  lastIdWasHere: 'yes' | 'no' | 'unknown';
}

/**
 * Why the recorded root cannot be used. "bare": it has none of a root's marks. "replaced": another root stands there.
 */
export type RootTrouble = 'missing' | 'unreachable' | 'bare' | 'replaced';

/** A folder with the id of the root that is not there: the root itself, or a copy of it. */
export interface FoundRoot {
  path: string;
  /** When the newest of its chats was last used; absent when it has none that can be read. */
  lastChatAt?: number;
}

/** The recorded root, when it is not there. */
export interface LostRoot {
  path: string;
  trouble: RootTrouble;
  /** The id that the profile saw last; empty when it holds none. */
  lastId: string;
  /** The failure's code, when the root is unreachable. */
  code?: string;
  /** What it may have become, when nothing tells which of them it is. */
  found?: FoundRoot[];
}

/** What is wrong with the recorded root; undefined when it is there, or the pointer was set to another one by hand. */
export function judgeRoot(evidence: RootEvidence): RootTrouble | undefined {
  const { folder, id, lastId, lastIdWasHere } = evidence;
  if (folder === 'absent') return 'missing';
  if (folder === 'unreachable') return 'unreachable';
  if (!lastId || lastIdWasHere === 'no' || id === lastId) return undefined;
  if (!id) return evidence.holdsWork ? undefined : 'bare';
  return lastIdWasHere === 'yes' ? 'replaced' : undefined;
}

function statusOfRoot(
  { services: { fs } }: MainContext,
  path: string,
): Pick<LostRoot, 'code'> & Pick<RootEvidence, 'folder'> {
  try {
    fs.statSync(path);
    return { folder: 'there' };
  } catch (failure) {
    return isAbsence(failure) ? { folder: 'absent' } : { folder: 'unreachable', code: codeOf(failure) ?? 'error' };
  }
}

/**
 * Has a chosen folder follow the lost root, before the profile points at it: nothing else remembers the old place then.
 * `takesOver`: it is empty, and begins with all that this computer still knows of the lost one.
 */
export function followLostRoot(context: MainContext, lost: LostRoot, folder: string, takesOver: boolean): void {
  const { fs } = context.services;
  if (!lost.lastId) return;
  if (takesOver) ensureRootId(fs, folder, lost.lastId);
  if (lost.path !== folder && idOf(fs, folder) === lost.lastId) noteRootMoved(context, lost.path);
}

/** Finds out whether the recorded root is lost. Undefined also when none is recorded. */
export function lostRoot(context: MainContext): LostRoot | undefined {
  const { fs } = context.services;
  const path = readNote(fs, zuvRootPointer(context), POINTER_CAP);
  if (!path) return undefined;
  const lastId = lastRootId(context);
  const seenAt = readNote(fs, knownRootPath(context.profile), POINTER_CAP);
  const { folder, code } = statusOfRoot(context, path);
  const id = idOf(fs, path);
  const trouble = judgeRoot({
    folder,
    id,
    holdsWork: id !== '' || holdsWork(fs, path),
    lastId,
    lastIdWasHere: seenAt ? (seenAt === path ? 'yes' : 'no') : 'unknown',
  });
  return trouble && { path, trouble, lastId, code };
}
