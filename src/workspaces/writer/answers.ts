// What the store's answer means. Sends overlap, so an answer may be older than what the page already knows.
import { attempt } from '../../base/answer.ts';
import { MINUTE } from '../../base/durations.ts';
import { docsDistintos } from '../../base/identity.ts';
import { workspacesOn } from '../folder-moves.ts';
import { parseWorkspaces } from '../list.ts';
import type { Workspace } from '../records.ts';
import { gatherTombstones } from '../tombstones.ts';
import type { Disk, Send, SendAnswer, Writer } from './context.ts';
import { isUntouchedDefault, mergeWithDisk, takeBack } from './merge.ts';
import { advanceMirror, buildOn, cacheIsLive, cacheLayout, isLive, knownGen } from './mirror.ts';
import { deletedWorkspacesNotice, isNews } from './older-copy.ts';

const NOT_SAVED = '⚠ La disposición de espacios no se ha podido guardar en la carpeta .zuv: ';
const BETWEEN_WARNINGS = 10 * MINUTE;

/** What follows an answer. "repeat" is the same send again; "send-union" the live layout; "retry" that one later. */
export type NextStep = 'done' | 'taken-back' | 'repeat' | 'send-union' | 'retry';

type Numbered = SendAnswer & { gen: number };

const isNumbered = (answer: SendAnswer): answer is Numbered => Number.isSafeInteger(answer.gen);

function diskOf({ value, gen, hash }: Numbered): Disk | undefined {
  return value?.keys ? { ...value, gen, hash } : undefined;
}

export function kbAvisaDisposicion({ clock, state, showToast }: Writer, why?: string): void {
  if (clock.now() - state._kbUiAvisoAt < BETWEEN_WARNINGS) return;
  state._kbUiAvisoAt = clock.now();
  showToast(NOT_SAVED + (why || 'error'));
}

function confirm(writer: Writer, send: Send, answer: Numbered): NextStep {
  if (answer.gen <= knownGen(writer)) return 'done';
  buildOn(writer, answer);
  writer.state._kbUiUltimo = JSON.stringify(send.keys);
  writer.start._kbUiLecturaFallida = false;
  if (send.cacheSourced || isLive(writer, send.keys)) cacheLayout(writer, send.keys, answer);
  else if (cacheIsLive(writer)) advanceMirror(writer, answer);
  return 'done';
}

/** Tells of the workspaces that an older copy still lists, and the user has deleted since and may miss. */
function tellOfDeleted(writer: Writer, send: Send, { keys }: Disk): void {
  const tombstones = gatherTombstones(writer, writer.start);
  const ours = parseWorkspaces(send.keys.workspaces);
  // The user may have made another workspace on the same folder.
  const isBack = ({ folder }: Workspace) => folder && workspacesOn(ours, folder).length > 0;
  const missed = parseWorkspaces(keys.workspaces).filter(
    (workspace) => Object.hasOwn(tombstones, workspace.id) && !isUntouchedDefault(workspace) && !isBack(workspace),
  );
  const ids = missed.map(({ id }) => id);
  if (isNews(writer.storage, ids)) writer.showNews(deletedWorkspacesNotice(missed));
}

function settleConflict(writer: Writer, send: Send, base: number, answer: Numbered): NextStep {
  const { state, start } = writer;
  const known = knownGen(writer);
  if (base !== known && answer.gen <= known) return 'retry';
  const confirmed = state._kbUiUltimo;
  // The disk no longer holds what was confirmed, so no layout may be skipped as unchanged.
  state._kbUiUltimo = null;

  const disk = diskOf(answer);
  if (disk && answer.gen < known && !docsDistintos(disk, send)) attempt(() => tellOfDeleted(writer, send, disk));
  const missedAtStart = start._kbUiLecturaFallida && answer.gen > base;
  if (disk && (answer.externo || send.withoutMirror || missedAtStart)) {
    const diskRules = missedAtStart || (send.withoutMirror && !answer.externo) || docsDistintos(disk, send);
    const merge = (): NextStep => {
      mergeWithDisk(writer, send, disk, diskRules, confirmed);
      return 'send-union';
    };
    // The base stays while the other layout is not merged: on the disk's generation the retry would write over it.
    return send._kbUiReintento ? 'retry' : (attempt(merge) ?? 'retry');
  }
  if (send._kbUiReintento) {
    state._kbUiRev = Math.max(known, answer.gen);
    return 'retry';
  }
  buildOn(writer, { gen: answer.gen, hash: answer.externo ? undefined : answer.hash });
  return 'repeat';
}

export function readAnswer(writer: Writer, send: Send, base: number, answer: SendAnswer): NextStep {
  const { state } = writer;
  if (isNumbered(answer)) {
    state._kbUiGenMax = Math.max(state._kbUiGenMax, answer.gen);
    if (answer.ok) return confirm(writer, send, answer);
    if (answer.conflict) return settleConflict(writer, send, base, answer);
    const good = answer.rejected === 'empty' && diskOf(answer);
    if (good) {
      takeBack(writer, good);
      return 'taken-back';
    }
  }
  state._kbUiUltimo = null;
  if (!answer.pending) kbAvisaDisposicion(writer, answer.error || answer.why);
  return 'retry';
}
