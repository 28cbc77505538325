// The list on its way to its files and back. One step after the other, so that no load and no save overtake each other.
import { type Answer, attemptAsync } from '../../base/answer.ts';
import { MINUTE } from '../../base/durations.ts';
import { withoutTrailingSlashes } from '../../base/paths.ts';
import { createQueue } from '../../base/queue.ts';
import { workspacesOn } from '../../workspaces/folder-moves.ts';
import type { Undecided } from '../../workspaces/newcomers/records.ts';
import type { LoopsSaved } from '../channels.ts';
import type { LoopParts } from '../parts.ts';
import type { LoopPorts } from '../ports.ts';
import type { Loop } from '../records.ts';
import { waits } from '../waits.ts';
import { createMerge } from './merge.ts';
import { createMoves } from './moves.ts';
import type { Newcomers } from './newcomers.ts';
import { storedOf } from './sound.ts';

const NOT_SAVED = 'No se pudo guardar el estado de bucles';
const TRIES_AGAIN = '⚠ No he podido guardar los bucles — lo volveré a intentar';
const NOTICE_MS = 6000;

/** After how many failures in a row the user is told. A single one is mostly over before anyone could read of it. */
const TELLS_AFTER = 2;
const LONGEST_PAUSE = 15 * MINUTE;

/** The scope of the data root's own file. No folder has this name. */
const ROOT = '';

type Saved = Answer<LoopsSaved>;

const scopeOf = (folder: string | null) => withoutTrailingSlashes(folder ?? ROOT);

/** Each scope, with the id of its workspace. */
const scopesOf = ({ workspaces, root }: Undecided) => [
  ...(root ? [{ id: ROOT, scope: ROOT }] : []),
  ...workspaces.map(({ id, folder }) => ({ id, scope: scopeOf(folder ?? null) })),
];

export function createFiles(
  LOOPS: Loop[],
  { api, clock, workspaces, repaint, toast }: LoopPorts,
  parts: LoopParts,
  newcomers: Newcomers,
) {
  const moves = createMoves(workspaces);
  const merge = createMerge(LOOPS, clock, moves, parts);
  const inTurn = createQueue();
  /** The scopes that a load has answered for. */
  const read = new Set<string>();
  /** The newcomers that were read since somebody asked, by id. A load passes over a folder that is away. */
  const askedFor = new Set<string>();
  let isFirst = true;
  let areWorkspacesKnown = false;
  let isDirty = false;
  /** Some folder was gone, and passed over. It may be back. */
  let isAway = false;
  let next: Promise<Saved> | undefined;
  let failures = 0;
  let isTold = false;
  let pausedUntil = 0;

  const folders = () => workspaces().flatMap(({ folder }) => folder || []);

  /**
   * The folders whose files may hold loops, also those that workspaces have left: a loop that is deleted there must go
   * from the file too.
   */
  function scopes(): string[] {
    const named = [...merge.scopes(), ...folders()].map((folder) => [scopeOf(folder), folder] as const);
    return [...new Map(named).values()].filter((folder) => folder !== ROOT);
  }

  const isUnread = () => [ROOT, ...folders()].some((folder) => !read.has(scopeOf(folder)));

  function followMoves(): void {
    for (const move of moves.follow()) {
      merge.carry(move);
      newcomers.carry(move);
      isDirty = true;
    }
  }

  async function load(): Promise<boolean> {
    const asked = scopes();
    const answer = await attemptAsync(() => api.loopsLoad(asked));
    if (!Array.isArray(answer)) {
      // The files may have been read, and their owner takes it that the list knows of them.
      read.clear();
      return false;
    }
    // A folder that was renamed meanwhile would bring all its loops once more, also deleted ones.
    followMoves();
    const told = answer.map((loop) => ({ ...loop, folder: moves.placeOf(loop.folder) }));
    if (merge.takeIn(told, isFirst)) isDirty = true;
    newcomers.arrive(LOOPS);
    isFirst = false;
    for (const folder of [ROOT, ...asked]) read.add(scopeOf(folder));
    repaint();
    // A workspace may have joined meanwhile, and a save would take the loops from its file.
    return isUnread() ? load() : true;
  }

  async function save() {
    const loops = LOOPS.map(storedOf);
    const saved = merge.send(loops);
    isDirty = false;
    const answer = await attemptAsync(() => api.loopsSave({ loops, folders: scopes() }));
    if (answer?.ok) saved(answer.away);
    else isDirty = true;
    isAway = Boolean(answer?.ok && answer.away);
    return answer ?? { ok: false as const, error: NOT_SAVED };
  }

  async function bringTogether(): Promise<Saved> {
    followMoves();
    if (isUnread() && !(await load())) return { ok: false, error: NOT_SAVED };
    if (!isDirty) return { ok: true };
    const answer = await save();
    if (answer.ok || !answer.unread?.length) return answer;
    return (await load()) ? save() : answer;
  }

  function note({ ok }: Answer): void {
    if (ok) {
      failures = 0;
      isTold = false;
      return;
    }
    pausedUntil = clock.monotonic() + Math.min(LONGEST_PAUSE, waits.tick * 2 ** failures);
    failures++;
    if (isTold || !isDirty || failures < TELLS_AFTER) return;
    isTold = true;
    toast(TRIES_AGAIN, NOTICE_MS);
  }

  /** Brings the list and its files together. Whoever asks before that begins shares it. */
  function settle(): Promise<Saved> {
    next ??= inTurn(async () => {
      next = undefined;
      const answer = await bringTogether();
      note(answer);
      return answer;
    });
    return next;
  }

  async function saveSoon(): Promise<Saved> {
    isDirty = true;
    return areWorkspacesKnown ? settle() : { ok: false, error: NOT_SAVED };
  }

  function keepUp(): void {
    if (!areWorkspacesKnown) return;
    followMoves();
    if ((isDirty || isUnread()) && !next && clock.monotonic() >= pausedUntil) void settle();
  }

  return {
    placeOf: moves.placeOf,
    /** Whether the loop still has its workspace. Without any workspace, their list is not loaded yet. */
    hasWorkspace(loop: Loop): boolean {
      if (!loop.folder || workspaces().length === 0) return true;
      // A folder that was just renamed is no deleted workspace.
      followMoves();
      return moves.isHome(loop.folder);
    },
    async load(): Promise<void> {
      areWorkspacesKnown = true;
      read.clear();
      await settle();
    },
    save: saveSoon,
    keepUp,
    hasLookedInto(undecided: Undecided): boolean {
      const scopes = scopesOf(undecided);
      for (const { id, scope } of scopes.filter((one) => !askedFor.has(one.id))) {
        askedFor.add(id);
        read.delete(scope);
        // Left by a workspace that was here before. What the file says of them now may be a stranger's word.
        newcomers.arrive(LOOPS.filter(({ folder }) => scopeOf(folder) === scope));
      }
      keepUp();
      return scopes.every(({ scope }) => read.has(scope));
    },
    lookAgainInto(known: Undecided): void {
      for (const { id, scope } of scopesOf(known)) if (askedFor.delete(id)) read.delete(scope);
      keepUp();
    },
    async saveIn({ workspaces }: Undecided): Promise<boolean> {
      const answer = await saveSoon();
      return answer.ok && !answer.away?.some((folder) => workspacesOn(workspaces, folder).length > 0);
    },
    flush(): void {
      if ((isDirty || isAway) && !isFirst) void save();
    },
  };
}
