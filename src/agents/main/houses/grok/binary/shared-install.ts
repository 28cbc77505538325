// One installation for everybody who asks meanwhile. Whoever stops it does not end it for the others.
import type { ChildProcess } from 'node:child_process';
import { attempt } from '../../../../../base/answer.ts';
import type { GrokBinary, InstallResult } from '../parts.ts';
import type { Follower } from './direct.ts';

export function createSharedInstall(
  install: (follower: Follower) => Promise<InstallResult>,
  updateInFlight: () => Promise<unknown> | undefined,
): GrokBinary['ensureInstalled'] {
  const watchers = new Set<Follower>();
  const hasStopped = ({ isAborted }: Follower) => isAborted?.() === true;
  let installing: Promise<InstallResult> | undefined;
  let running: ChildProcess | undefined;

  function follow(child: ChildProcess): void {
    running = child;
    child.once('close', () => {
      if (running === child) running = undefined;
    });
    for (const { onChild } of watchers) attempt(() => onChild?.(child));
  }

  function start({ onStage }: Follower): Promise<InstallResult> {
    let isGivenUp = false;
    const isAborted = () => [...watchers].some(hasStopped);
    /**
     * Whether everybody has stopped, and then for good: whoever comes later gets the next installation, not the failure
     * of a download that was torn down.
     */
    const isUnwanted = () => {
      isGivenUp ||= [...watchers].every(hasStopped);
      return isGivenUp;
    };
    return install({ onStage, onChild: follow, isAborted, isUnwanted }).finally(() => {
      installing = undefined;
    });
  }

  return async (onStage, onChild, isAborted) => {
    const watcher: Follower = { onStage, onChild, isAborted };
    try {
      for (;;) {
        while (updateInFlight()) await updateInFlight();
        if (hasStopped(watcher)) return { aborted: true };
        watchers.add(watcher);
        const child = running;
        if (child) attempt(() => onChild?.(child));
        installing ??= start(watcher);
        const result = await installing;
        if (hasStopped(watcher)) return { aborted: true };
        if (!('aborted' in result)) return result;
        for (const other of watchers) if (hasStopped(other)) watchers.delete(other);
      }
    } finally {
      watchers.delete(watcher);
    }
  };
}
