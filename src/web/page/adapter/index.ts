// How the server drives its page: what the page shows, whether all that an input has brought about is saved, and the
// stop of everything.
import { pause } from '../../../base/clock.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';
import { ACTION_KEY } from '../mirror/identity.ts';
import type { PagePorts } from './ports.ts';
import { createTracking } from './tracking.ts';
import { waits } from './waits.ts';

export type { PagePorts } from './ports.ts';

const UNSAVED = 'No se pudo guardar el estado';

export function createAdapter(ports: PagePorts) {
  const { api, clock } = ports;
  const tracking = createTracking(clock);

  /** The chat that each panel showed last, and how many it has shown. A new chat that gets its name stays the same. */
  const shown = new WeakMap<ChatPanel, { convId: string | null; count: number }>();

  function chatCount(panel: ChatPanel): number {
    const { convId } = panel;
    const last = shown.get(panel) ?? { convId, count: 0 };
    const isOther = last.convId !== null && last.convId !== convId;
    const count = last.count + Number(isOther);
    shown.set(panel, { convId, count });
    return count;
  }

  function mark(element: HTMLElement, ...does: unknown[]): void {
    const key = JSON.stringify(does);
    if (element.getAttribute(ACTION_KEY) !== key) element.setAttribute(ACTION_KEY, key);
  }

  /**
   * Names panels and their buttons after what they serve. Words for one chat must not reach the next that its panel
   * shows, nor a press on "Enviar" the "Detener" that has taken its place.
   */
  function markPanels(): void {
    for (const panel of ports.panels()) {
      const { el, sendBtn, busy, reqId } = panel;
      const count = chatCount(panel);
      mark(el, count);
      mark(sendBtn, count, busy ? reqId : 'send');
    }
  }

  /** Names fields after what they serve: the name that was typed for one board must not become another's. */
  function markFields(): void {
    for (const [field, what] of ports.sharedFields()) mark(field, what);
  }

  /** Waits for messages on their way from a queue into their chat, which stand in neither as they should. */
  async function queuesSettle(end: number): Promise<void> {
    while (ports.panels().some(({ _queueCommitting }) => _queueCommitting)) {
      if (clock.monotonic() > end) throw new Error('La acción todavía no tiene un guardado confirmado');
      await pause(clock, waits.look);
    }
  }

  /**
   * Whether the chat is on disk. An agent may have gone on while the file was read back, so it gets a second chance.
   */
  async function isSaved(panel: ChatPanel): Promise<boolean> {
    // A chat that was deleted answers nothing, and has nothing to save.
    const isRight = () =>
      ports.checkpoint(panel).then(
        (answer) => answer?.ok !== false,
        () => false,
      );
    return (await isRight()) || isRight();
  }

  async function saveOwnChat(panel: ChatPanel): Promise<boolean> {
    const host = ports.hostOf(panel);
    return (await host.save()) && host.saveQueue();
  }

  async function saveChats(): Promise<void> {
    const panels = ports.panels();
    const own = await Promise.all(panels.filter(ports.isOwn).map(saveOwnChat));
    if (own.includes(false) || !ports.saveDrafts() || !ports.saveQueues()) throw new Error(UNSAVED);
    ports.saveLayout();
    const filled = panels.filter((panel) => !ports.isOwn(panel) && !panel._hydrating && panel.history.length > 0);
    const answers = await Promise.all(filled.map(isSaved));
    if (answers.includes(false)) throw new Error('No se pudo confirmar la conversación');
  }

  return {
    zuvWebTrack: tracking.track,

    zuvWebSemanticContext(): string {
      markPanels();
      markFields();
      return JSON.stringify(ports.place());
    },

    /** Saves everything that the input has brought about. Resolves once it is on disk. */
    async zuvWebCommit(): Promise<{ state: 'persisted'; at: number }> {
      const end = clock.monotonic() + waits.commit;
      await api.webSettleEffects();
      await tracking.settle(end);
      await queuesSettle(end);
      if (!ports.saveBoard()) throw new Error(UNSAVED);
      await saveChats();
      await api.webSettleEffects();
      return { state: 'persisted', at: clock.now() };
    },

    async zuvWebStop(): Promise<{ stopped: number; loopsPaused: number }> {
      const panels = ports.panels();
      const stops = panels.map(ports.stop);
      const loopsPaused = ports.stopLoops();
      await Promise.all(stops);
      return { stopped: panels.length, loopsPaused };
    },

    /** Whether nothing is at work, in a page that waits for the user's review. */
    zuvWebRecoveryIdle(): boolean {
      const isAtRest = ports
        .panels()
        .every((panel) => !panel.busy && !panel._finalizing && !panel._queueCommitting && !panel._hydrating);
      return api.webExecutionBlocked() && tracking.isIdle() && !ports.isLoopRunning() && isAtRest;
    },
  };
}
