// What is known of the usage and limits of the user's accounts. Everyone reads it from the caches kept here.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { GrokUsage, UsageSnapshot } from '../../records.ts';
import { waits } from '../../waits.ts';
import type { CodexUsage } from '../codex-usage/index.ts';
import type { GrokAccount } from '../ports.ts';
import { inTurnScope } from '../turn-scope.ts';
import { createUsageCache, type UsageCache } from './cache.ts';
import { claudeUsage } from './claude.ts';
import { normalizeGrokUsage } from './grok.ts';
import { createSavings } from './savings.ts';

export interface UsagePorts {
  claudeOAuthToken(): Promise<string>;
  codexUsage: Pick<CodexUsage, 'codexUsage'>;
  grok: Pick<GrokAccount, 'usage'>;
  tray: {
    updateTrayUsage(): void;
    /** Gives the burn monitor the percent used of Claude's five hours. */
    recordUsageSample(session: number): void;
    /** The alert that tokens are going fast is on. */
    burning(): boolean;
  };
}

export interface Usage {
  /** Waits only for the reading of the Codex logs, never for the network, and never rejects. */
  getUsageNow(): Promise<UsageSnapshot>;
  /** Claude's and Grok's parts of the snapshot, for readers that cannot wait. */
  loadUsageCache(): UsageCache;
  grokUsage(): GrokUsage;
  /** The only caller of Claude's rate-limited endpoint. Returns at once while another refresh runs. Never rejects. */
  refreshUsage(): Promise<void>;
  /** Asks for a refresh: one for all requests within the delay, and never one that began before them. */
  scheduleUsageRefresh(delay?: number): void;
  /** Takes the `rate_limit_info` of a Claude run, as it came: keeps its reset time and asks for a refresh. */
  noteRateLimit(info: unknown): void;
  /** Adds the estimated tokens of a turn's whole history, and of the window of it that was sent. */
  addSavings(would: number, sent: number): void;
  /** Registers `usage:get`. */
  register(): void;
}

export function createUsage(context: MainContext, ports: UsagePorts): Usage {
  const { services } = context;
  const cache = createUsageCache(context);
  const savings = createSavings(context);
  let grokUsageCache: GrokUsage = { available: false };
  let usageRefreshing = false;
  let grokUsageRefreshing = false;
  let refreshScheduled = false;

  async function getUsageNow(): Promise<UsageSnapshot> {
    const openai = (await attemptAsync(() => ports.codexUsage.codexUsage())) ?? null;
    return {
      claude: cache.load().claude,
      openai,
      grok: grokUsageCache,
      burn: attempt(() => ports.tray.burning()) ?? false,
      savings: savings.figure(),
    };
  }

  function announce(): void {
    attempt(() => context.sendToPage('usage:updated'));
    attempt(() => ports.tray.updateTrayUsage());
    attempt(() => context.buildAppMenu());
  }

  async function refreshGrokUsage(): Promise<void> {
    if (grokUsageRefreshing) return;
    grokUsageRefreshing = true;
    grokUsageCache = normalizeGrokUsage(await attemptAsync(() => ports.grok.usage()));
    grokUsageRefreshing = false;
    announce();
  }

  async function refreshClaudeUsage(): Promise<void> {
    const reading = await claudeUsage(services, await ports.claudeOAuthToken());
    if (!reading) return;
    const { session } = cache.merge(reading);
    if (session !== null) ports.tray.recordUsageSample(session);
  }

  async function refreshUsage(): Promise<void> {
    if (usageRefreshing) return;
    usageRefreshing = true;
    await attemptAsync(refreshClaudeUsage);
    usageRefreshing = false;
    announce();
    void refreshGrokUsage();
  }

  async function refreshAfter(delay: number): Promise<void> {
    await pause(services.clock, delay);
    while (usageRefreshing) await pause(services.clock, waits.usageBusy);
    refreshScheduled = false;
    await refreshUsage();
  }

  function scheduleUsageRefresh(delay = waits.usageDebounce): void {
    if (refreshScheduled) return;
    refreshScheduled = true;
    // The request comes from inside a turn, whose credential and folder are not the refresh's.
    void inTurnScope(null, () => refreshAfter(delay));
  }

  return {
    getUsageNow,
    loadUsageCache: cache.load,
    grokUsage: () => grokUsageCache,
    refreshUsage,
    scheduleUsageRefresh,
    noteRateLimit(info) {
      cache.noteReset(info);
      scheduleUsageRefresh();
    },
    addSavings: savings.add,
    register: () => context.registry.handle('usage:get', getUsageNow),
  };
}
