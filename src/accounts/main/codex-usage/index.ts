// Codex has no address to ask for its usage, so it is read from the logs of its runs. A percentage that cannot be
// attributed to the signed-in account is never shown.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { parseJson, recordOf, textOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { writeCacheText } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { UsageWindows } from '../../records.ts';
import { codexHome, userCodexHome } from '../cli-homes.ts';
import { type CodexAccount, codexAccountSince, codexAuthPlan } from './account.ts';
import { clearCodexLimit, codexLimitActive, noteCodexLimit } from './limit-marker.ts';
import { createLogReader, type Snapshot } from './logs.ts';
import { cellOf, classify, exhaustedWindow, type LimitCells, windowsOf } from './windows.ts';

export interface CodexUsage {
  /** Null while nothing is known of the signed-in account. Reads only files, and never rejects. */
  codexUsage(): Promise<UsageWindows | null>;
  /** Notes that the account has hit a limit, by the error's text. For the driver, in the turn's scope. Never throws. */
  noteCodexLimit(errorText: string): void;
  /** Forgets that limit after a provably complete turn. For the driver, in the turn's scope. Never throws. */
  clearCodexLimit(): void;
}

/** The latest of the snapshots; the first one wins a tie. */
function latestBy(time: 'ts' | 'fstart', snapshots: Snapshot[]): Snapshot | undefined {
  return snapshots.toSorted((a, b) => b[time] - a[time])[0];
}

/**
 * The latest snapshot of the signed-in account. A log names no account, so it must have begun after the last switch,
 * and must not be of another plan.
 */
function snapshotOfAccount(snapshots: Snapshot[], since: number, authPlan: string | null): Snapshot | undefined {
  const withPlan = snapshots.filter(({ plan }) => plan);
  const currentPlan = authPlan ?? latestBy('fstart', withPlan)?.plan;
  const fresh = snapshots.filter(({ fstart }) => !since || fstart >= since);
  const ofPlan = fresh.filter(({ plan }) => plan === currentPlan);
  return latestBy('ts', ofPlan.length > 0 ? ofPlan : fresh.filter(({ plan }) => !plan));
}

export function createCodexUsage({ services, profile }: MainContext): CodexUsage {
  const { fs, clock } = services;
  const home = codexHome(profile);
  const cacheFile = join(home, 'zuv-usage.json');
  const roots = [home, userCodexHome(services.folders.home)].map((folder) => join(folder, 'sessions'));
  const readSnapshots = createLogReader(services, roots);
  let _codexUsageMem: string | undefined;

  function remember(snapshot: Snapshot, { id }: CodexAccount, authPlan: string | null): LimitCells {
    const cells = classify(snapshot.limits);
    const text = JSON.stringify({ ...cells, acc: id, plan: authPlan ?? snapshot.plan });
    if (text !== _codexUsageMem) {
      _codexUsageMem = text;
      attempt(() => fs.mkdirSync(home, { recursive: true }));
      writeCacheText(fs, cacheFile, text);
    }
    return cells;
  }

  function remembered({ id, since }: CodexAccount, authPlan: string | null): LimitCells {
    const cached = recordOf(parseJson(_codexUsageMem) ?? readJsonBounded(fs, cacheFile, 8 * MiB));
    const plan = textOf(cached.plan).toLowerCase();
    const ofOtherAccount = id && (cached.acc ? cached.acc !== id : since);
    if (ofOtherAccount || (plan && authPlan && plan !== authPlan)) return { session: null, weekly: null };
    // Older versions stored the limits as Codex reports them.
    if (!cached.session && !cached.weekly) return classify(cached);
    return { session: cellOf(cached.session), weekly: cellOf(cached.weekly) };
  }

  return {
    async codexUsage() {
      // A switch is noted as early as it can be, and the answer is for whoever is signed in when the logs are read.
      codexAccountSince(services, home);
      const snapshots = await readSnapshots();
      const account = codexAccountSince(services, home);
      const authPlan = codexAuthPlan(fs, home);

      const snapshot = snapshotOfAccount(snapshots, account.since, authPlan);
      const cells = snapshot ? remember(snapshot, account, authPlan) : remembered(account, authPlan);
      const marker = codexLimitActive(services, home);
      if (!cells.session && !cells.weekly && !marker) return null;
      const now = clock.now();
      return { ...windowsOf(cells, now), ...(marker && exhaustedWindow(marker.until, now)) };
    },
    noteCodexLimit: (errorText) => noteCodexLimit(services, home, errorText),
    clearCodexLimit: () => clearCodexLimit(services, home),
  };
}
