// Signals that reach all of a child's process group, and never anybody else's.
import type { ChildProcess } from 'node:child_process';
import { codeOf } from '../../../base/answer.ts';
import { type Cancel, pause, within } from '../../../base/clock.ts';
import type { Services } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';

export interface Groups {
  /** Keeps the group of a `detached` child within reach after the child's own exit. */
  adopt(leader: ChildProcess): void;
  killTree(child: ChildProcess, signal?: NodeJS.Signals): void;
  segadoInmediato(child: ChildProcess): void;
  /** Closes the output of a child that has exited while something else holds it, and stops what is left. */
  collect(child: ChildProcess): void;
  /** Stops them all. Settles when nothing is left of them, and of those that were being stopped, or KILL has gone out. */
  end(children: Iterable<ChildProcess>): Promise<void>;
  /** Sends every KILL that is still to come, now. */
  finishStops(): void;
}

export function hasExited(child: ChildProcess): boolean {
  return (child.exitCode ?? child.signalCode ?? null) !== null;
}

/** Calls `ended` once. It does not wait for the close, which a stray process that holds the pipes can put off. */
export function whenEnded(child: ChildProcess, ended: () => void): void {
  let told = false;
  function tell(): void {
    if (told) return;
    told = true;
    ended();
  }
  child.on('exit', tell).on('close', tell).on('error', tell);
}

export function createGroups({ clock, machine }: Services): Groups {
  const leaders = new WeakSet<ChildProcess>();
  const pendingKills = new Map<ChildProcess, Cancel>();

  function send(id: number, signal: NodeJS.Signals | 0): 'sent' | 'nobody' | 'refused' {
    try {
      machine.kill(id, signal);
      return 'sent';
    } catch (failure) {
      return codeOf(failure) === 'EPERM' ? 'refused' : 'nobody';
    }
  }

  /**
   * Whether the group is there without its leader. An id is not given out again while its group has members, so a
   * process that has it means the group is gone.
   */
  const outlivesLeader = (leader: ChildProcess, pid: number) =>
    leaders.has(leader) && send(pid, 0) === 'nobody' && send(-pid, 0) !== 'nobody';

  function killTree(child: ChildProcess, signal: NodeJS.Signals = 'SIGKILL'): void {
    const { pid } = child;
    if (!pid) return;
    if (!hasExited(child)) {
      if (send(-pid, signal) !== 'sent') send(pid, signal);
      return;
    }
    if (outlivesLeader(child, pid)) send(-pid, signal);
  }

  const isLeft = (child: ChildProcess) => !!child.pid && (!hasExited(child) || outlivesLeader(child, child.pid));

  /** Closes the child's pipes. A process that left the group may hold them open, and the child would never close. */
  function closePipes({ stdin, stdout, stderr }: ChildProcess): void {
    for (const pipe of [stdin, stdout, stderr]) pipe?.destroy();
  }

  function finishStop(child: ChildProcess): void {
    pendingKills.get(child)?.();
    pendingKills.delete(child);
    killTree(child);
    closePipes(child);
  }

  function segadoInmediato(child: ChildProcess): void {
    if (!child.pid || pendingKills.has(child)) return;
    killTree(child, 'SIGTERM');
    pendingKills.set(
      child,
      clock.after(waits.killAfterTerm, () => finishStop(child)),
    );
  }

  async function untilGone(child: ChildProcess): Promise<void> {
    const ended = new Promise<void>((resolve) => (hasExited(child) ? resolve() : whenEnded(child, resolve)));
    await within(clock, waits.killAfterTerm, ended, undefined);
    // No event tells of the rest of the group.
    while (pendingKills.has(child) && isLeft(child)) await pause(clock, waits.endLook);
  }

  return {
    adopt(leader) {
      const { pid } = leader;
      if (!pid) return;
      leaders.add(leader);
      leader.once('exit', () => {
        if (send(-pid, 0) === 'nobody') leaders.delete(leader);
      });
    },
    killTree,
    segadoInmediato,
    collect(child) {
      segadoInmediato(child);
      closePipes(child);
    },
    async end(children) {
      for (const child of children) segadoInmediato(child);
      await Promise.all([...pendingKills.keys()].map(untilGone));
    },
    finishStops() {
      for (const child of pendingKills.keys()) finishStop(child);
    },
  };
}
