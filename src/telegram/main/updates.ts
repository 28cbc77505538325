// What the phones write: fetched from the relay, handed to the page once in each generation, and given up there only
// when the page has stored it.
import { attemptAsync } from '../../base/answer.ts';
import type { Cancel } from '../../base/clock.ts';
import { numberOf, recordsOf, textOf } from '../../base/json.ts';
import { sha256Hex } from '../../base/main/hash.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { PAGE_ENDINGS, type ShellWindow } from '../../shell/index.ts';
import type { ShareAnswer } from '../../vault/main/ports.ts';
import type { TelegramUpdate } from '../channels.ts';
import { type Configuration, linkedChats, storedUpdates } from '../configuration.ts';
import { waits } from '../waits.ts';
import type { Installation } from './installation.ts';
import type { Relay } from './relay.ts';
import type { Store } from './stores.ts';

/** A chat's id as a text. Empty for what is none. */
const chatIdOf = (value: unknown): string => (typeof value === 'number' ? String(value) : textOf(value));

/** All that the relay ever learns of the link key. */
export const tgApiHash = (apiKey: string): string => sha256Hex(apiKey);

export type Updates = ReturnType<typeof createUpdates>;

export function createUpdates(
  context: MainContext,
  configuration: Store<Configuration>,
  installation: Installation,
  relay: Relay,
) {
  const { services, modes, mainWin, sendToPage } = context;
  let tgGen = 0;
  let planned: Cancel | undefined;
  let isPolling = false;
  let isStopped = false;
  let tgReady = false;
  let isReached = true;
  /** Messages that were handed to the page in this generation, and not yet confirmed. */
  const tgInFlight = new Set<number>();
  const tgAckBusy = new Set<number>();
  /** Messages that the relay has given up. */
  const tgAckServerDone = new Set<number>();
  const watched = new WeakSet<ShellWindow>();

  function plan(ms: number): void {
    planned?.();
    planned = services.clock.after(ms, () => void tgPoll());
  }

  function tgKick(): void {
    if (tgReady && !isStopped && !isPolling && !planned && !modes.ZUV_ENGINE_RELAY) plan(waits.firstPoll);
  }

  function tgStart(): void {
    isStopped = false;
    tgKick();
  }

  /** Ends a generation. What the page has not confirmed comes again in the next one. */
  function endGeneration(): void {
    tgGen++;
    tgInFlight.clear();
    planned?.();
    planned = undefined;
  }

  function invalidate(): void {
    endGeneration();
    sendToPage('tg:invalidate', { gen: tgGen });
  }

  function tgStop(): void {
    isStopped = true;
    invalidate();
  }

  async function tgPoll(): Promise<void> {
    planned = undefined;
    isPolling = true;
    const gen = tgGen;
    const next = (await attemptAsync(() => poll(gen))) ?? waits.unreadSettings;
    isPolling = false;
    if (gen !== tgGen) tgKick();
    else if (next) plan(next);
  }

  /** The settings while this installation answers the phone; none otherwise. Throws while they cannot be read. */
  function settingsIfOn(): Configuration | undefined {
    const settings = configuration.read();
    if (installation.isOnHere(settings)) return settings;
    if (installation.isOnElsewhere(settings)) {
      tgStop();
      sendToPage('tg:changed');
    }
    return undefined;
  }

  /**
   * Asks the relay. Answers how long until the next poll; 0 for never, unless something starts it anew. Fails while
   * nothing can be stored.
   */
  async function poll(gen: number): Promise<number> {
    const settings = tgReady ? settingsIfOn() : undefined;
    if (!settings?.apiKey) return 0;
    for (const updateId of storedUpdates(settings)) void tgAckServer(updateId);
    const answer = await relay.poll(tgApiHash(settings.apiKey));
    if (gen !== tgGen) return 0;
    noteReached(answer.ok);
    if (answer.ok) take(answer, settings.apiKey);
    if (tgInFlight.size > 0) return waits.pollWhileBusy;
    return answer.ok ? waits.nextPoll : waits.pollAfterFailure;
  }

  function noteReached(isNow: boolean): void {
    if (isReached === isNow) return;
    isReached = isNow;
    sendToPage('tg:changed');
  }

  /** Takes an answer of the relay. The settings may have changed while the relay was asked. */
  function take({ chats, items }: ShareAnswer, apiKey: string): void {
    const settings = settingsIfOn();
    if (settings?.apiKey !== apiKey || !tgReady) return;
    const linked = [...new Set(Array.isArray(chats) ? chats.map(chatIdOf).filter(Boolean) : [])];
    if (JSON.stringify(linked) !== JSON.stringify(linkedChats(settings))) {
      // Without this the answers would be refused.
      if (!configuration.change((stored) => ({ ...stored, allowed: linked }))) throw new Error('not_saved');
      sendToPage('tg:changed');
    }
    const stored = new Set(storedUpdates(settings));
    for (const { updateId, text, ...item } of recordsOf(items)) {
      const [id, chatId] = [numberOf(updateId), chatIdOf(item.chatId)];
      // Whoever is not linked is a stranger. His messages stay with the relay.
      if (!id || tgInFlight.has(id) || !linked.includes(chatId)) continue;
      // Given up there already, and still listed: the answer is older, or the relay was restored from a copy.
      if (stored.has(id) || tgAckServerDone.delete(id)) {
        void tgAckServer(id);
        continue;
      }
      tgInFlight.add(id);
      sendToPage('tg:incoming', { chatId, text: textOf(text), updateId: id, gen: tgGen });
    }
  }

  /** Has the relay forget a message. What fails here is done at the next poll. */
  async function tgAckServer(updateId: number): Promise<void> {
    if (tgAckBusy.has(updateId)) return;
    tgAckBusy.add(updateId);
    const isDone = tgAckServerDone.has(updateId) || (await relay.acknowledge(updateId)).ok;
    if (isDone) {
      tgAckServerDone.add(updateId);
      configuration.change(({ vistos, ...stored }) => ({ ...stored, vistos: vistos?.filter((id) => id !== updateId) }));
    }
    tgAckBusy.delete(updateId);
  }

  /** Notes that the page has stored a message. False when that could not be noted: then it comes again. */
  function tgAck({ updateId, gen }: TelegramUpdate): boolean {
    if (gen !== tgGen || !tgInFlight.has(updateId)) return true;
    const isSaved = configuration.change((stored) => ({ ...stored, vistos: [...storedUpdates(stored), updateId] }));
    tgInFlight.delete(updateId);
    if (!isSaved) return false;
    void tgAckServer(updateId);
    if (planned && tgInFlight.size === 0) plan(waits.nextPoll);
    return true;
  }

  function pageIsReady(): true {
    endGeneration();
    const window = mainWin();
    tgReady = window !== undefined;
    if (window && !watched.has(window)) {
      watched.add(window);
      for (const ending of PAGE_ENDINGS) {
        window.on(ending, () => {
          tgReady = false;
        });
      }
    }
    tgStart();
    return true;
  }

  return {
    tgStart,
    tgStop,
    invalidate,
    tgAck,
    pageIsReady,
    /** Whether the relay answered when it was last asked. */
    isReached: () => isReached,
  };
}
