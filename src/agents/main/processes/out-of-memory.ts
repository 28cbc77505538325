// When memory runs out, Linux is to end the largest agent job and not the application.
import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import type { Services } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';
import { hasExited, whenEnded } from './groups.ts';
import { parseStat } from './process-table.ts';

/**
 * Relative to a process's folder under `/proc`. The same file serves the first mark, written
 * synchronously, and the later pass over the tree.
 */
const SCORE_FILE = 'oom_score_adj';
/**
 * 1000 is the highest value the kernel accepts here, and a process's owner may raise the score
 * without special rights.
 */
const FIRST_IN_LINE = '1000';
/**
 * Counts the root too, so a pass marks at most 199 processes below it.
 */
const TREE_MAX = 200;

export function createOomMark({ clock, fs, platform }: Services): (child: ChildProcess) => void {
  // Shared by the children of one `createOomMark`, so a system that refuses the write is reported
  // once and not for every child.
  let warned = false;

  const pathOf = (pid: number, ...names: string[]) => join('/proc', String(pid), ...names);
  const read = (pid: number, ...names: string[]) =>
    attemptAsync(() => fs.promises.readFile(pathOf(pid, ...names), 'utf8'));
  const mark = (pid: number) => attemptAsync(() => fs.promises.writeFile(pathOf(pid, SCORE_FILE), FIRST_IN_LINE));

  // The kernel lists children under the thread that made them, so one thread's list would miss
  // some. A process that ends meanwhile reads as having none.
  async function* childrenOf(pid: number): AsyncGenerator<number> {
    const threads = (await attemptAsync(() => fs.promises.readdir(pathOf(pid, 'task')))) ?? [];
    for (const thread of threads) {
      const listed = (await read(pid, 'task', thread, 'children')) ?? '';
      for (const id of listed.split(/\s+/).filter((word) => /^\d+$/.test(word))) {
        // The id may have passed to another process since it was listed. Only one that still names
        // `pid` as its parent is yielded, and a `stat` that cannot be read fails the comparison.
        if (parseStat(await read(Number(id), 'stat')).parent === String(pid)) yield Number(id);
      }
    }
  }

  /** Marks a process, and those below it that are older than its mark. Later ones inherit the score. */
  async function markTree(root: number): Promise<void> {
    await mark(root);
    const found = new Set([root]);
    // A Set's loop also visits what is added while it runs, so this one loop walks down every
    // generation.
    for (const parent of found) {
      for await (const pid of childrenOf(parent)) {
        if (found.size >= TREE_MAX) return;
        if (found.has(pid)) continue;
        found.add(pid);
        await mark(pid);
      }
    }
  }

  return function oomAgente(child) {
    const { pid } = child;
    if (platform !== 'linux' || !pid) return;
    try {
      fs.writeFileSync(pathOf(pid, SCORE_FILE), FIRST_IN_LINE);
    } catch {
      if (!warned) console.warn(`[motor] no se pudo marcar un proceso de agente para el OOM (pid ${pid})`);
      warned = true;
    }
    // The start time tells this child from a later process with the same id. Without it the second
    // pass could mark a stranger, so none is planned.
    const { startTime } = parseStat(attempt(() => fs.readFileSync(pathOf(pid, 'stat'), 'utf8')));
    if (!startTime) return;
    const cancel = clock.after(waits.oomRemark, async () => {
      const isSameProcess = parseStat(await read(pid, 'stat')).startTime === startTime;
      if (isSameProcess && !hasExited(child)) await markTree(pid);
    });
    // Drops the planned second pass when the child ends before it is due.
    whenEnded(child, cancel);
  };
}
