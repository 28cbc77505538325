import { attempt, attemptAsync } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';
import type { PurgeReport } from '../../board/channels.ts';
import { TRASH_TTL_MS } from '../../board/limits.ts';
import type { BoardDocument } from '../../board/records.ts';
import type { Api } from '../../bridge/api.ts';
import type { ChatState } from '../../conversations/page/index.ts';
import { waits } from '../waits.ts';

export interface BootPorts {
  /** Applies the purge notices that came before the chats were there, oldest first. */
  applyDeferredPurges(): void;
  restableceModelosDeAgentes(): Promise<unknown>;
  /** Ties cards to the review lines of the manager's history again. */
  religaLineasDelVigilante(): void;
  board(): Pick<BoardDocument, 'purgadas' | 'tombstones'>;
  kbAplicaPurga(ids: string[]): void;
  applyPurgeReport(report: PurgeReport): void;
  /** Asks what is still at work from before, so that each chat finds its agent again. */
  loadLeftTurns(): Promise<void>;
  showChat(): void;
  renderLoginForm(): void;
  applyI18n(): void;
  shareInboxCheck(): Promise<void>;
  shareSyncNow(): Promise<void>;
  skillInboxCheck(): Promise<void>;
}

interface BootContext {
  api: Pick<Api, 'convLoad' | 'convStoreState' | 'kbPurge' | 'isLoggedIn' | 'authInfo' | 'shareService'>;
  clock: Clock;
}

type IndexState = Pick<ChatState, 'conversations' | '_convsLoaded' | '_convStorePartial'>;

async function loadIndex({ api }: BootContext, state: IndexState, ports: BootPorts): Promise<void> {
  const index = await attemptAsync(() => api.convLoad());
  if (!Array.isArray(index)) {
    // The store drops every chat that a saved index does not list, so an index that never came must not count as one.
    state._convStorePartial = true;
    return;
  }
  state.conversations = index;
  state._convsLoaded = true;
  attempt(ports.applyDeferredPurges);
  const store = await attemptAsync(() => api.convStoreState());
  state._convStorePartial = Boolean(store?.partial);
  if (store) await attemptAsync(ports.restableceModelosDeAgentes);
}

/** Empties what chats still show of purged cards. One that is in the trash again right now keeps its two days. */
function emptyPurgedCards(clock: Clock, ports: BootPorts): void {
  const { purgadas, tombstones } = ports.board();
  const isInTrash = (deletedAt = Number.NaN) => Number.isFinite(deletedAt) && clock.now() - deletedAt < TRASH_TTL_MS;
  const ids = Object.keys(purgadas ?? {}).filter((id) => !isInTrash(tombstones?.[id]));
  if (ids.length > 0) ports.kbAplicaPurga(ids);
}

async function purgeTrash({ api, clock }: BootContext, ports: BootPorts): Promise<void> {
  const pass = await api.kbPurge();
  if ('registro' in pass) attempt(() => ports.applyPurgeReport(pass));
  emptyPurgedCards(clock, ports);
}

async function isSignedIn({ api }: BootContext): Promise<boolean> {
  if (await attemptAsync(() => api.isLoggedIn())) return true;
  const info = await attemptAsync(() => api.authInfo());
  return Boolean(info?.claude?.loggedIn || info?.codex?.loggedIn);
}

/** Looks for what others share, now and then, if anything can be shared at all. */
async function watchInboxes({ api, clock }: BootContext, ports: BootPorts): Promise<void> {
  const service = await attemptAsync(() => api.shareService());
  if (service?.missing) return;
  const check = () => {
    for (const step of [ports.shareInboxCheck, ports.shareSyncNow, ports.skillInboxCheck]) void attemptAsync(step);
  };
  clock.after(waits.firstInboxCheck, check);
  clock.every(waits.inboxCheck, check);
}

export async function boot(context: BootContext, state: IndexState, ports: BootPorts): Promise<void> {
  // Without a session, the providers' programs are asked: they begin while the chats are read.
  const signedIn = isSignedIn(context);
  await loadIndex(context, state, ports);
  attempt(ports.religaLineasDelVigilante);
  await Promise.all([attemptAsync(() => purgeTrash(context, ports)), attemptAsync(ports.loadLeftTurns)]);
  if (await signedIn) ports.showChat();
  else ports.renderLoginForm();
  ports.applyI18n();
  await watchInboxes(context, ports);
}
