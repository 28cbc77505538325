// What a tick finds. Chats, workspaces and index are gone through once, and a card's own state as its turn comes: the
// card before it may have set the same agent to work.
import { kbSuAgenteSigue } from '../../board/lifecycle/own-agent.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { troubleOf } from '../../conversations/record/derive.ts';
import { lastIsUnanswered } from '../../conversations/unanswered.ts';
import type { Workspace } from '../../workspaces/records.ts';
import { _dijoHecho } from '../nudges/claim.ts';
import type { CardParts } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import type { CardView } from './decide.ts';
import { standingOf } from './standing.ts';
import { isUntouched, type Question, readTasks } from './tasks.ts';

export interface Seen extends CardView {
  readonly card: KanbanCard;
  /** Its agent's chat, or the manager's. */
  readonly host: ChatHost | undefined;
  /** The agent that has the task of a card without one. */
  readonly holder: ChatHost | undefined;
  /** The workspace that has its agent. */
  readonly home: Workspace | undefined;
  readonly question: Question | undefined;
}

export interface Tick {
  /** Now, as the watchdog counts its own waits. */
  readonly watched: number;
  /** Chats in which this tick has started a turn, also one that has yet to begin. */
  readonly started: Set<ChatHost>;
  /** It has built a workspace, which is enough for the page to bear at once. */
  hasBuilt: boolean;
}

/** Other agents may have come with a workspace that was built: those are found by the next tick. */
export function createLook({ board, chats, clock, runner, spaces }: CardPorts, parts: CardParts) {
  const { state } = parts;

  return function look(running: ReadonlyMap<string, KanbanCard>, tick: Tick) {
    const { watched, started } = tick;
    const hosts = chats.all();
    const manager = chats.manager();
    const index = chats.index();
    const known = new Set(index?.map(({ id }) => id));
    const byChat = new Map<string, ChatHost>();
    for (const host of hosts.toReversed()) if (host.panel.convId) byChat.set(host.panel.convId, host);
    const loading = new Set(hosts.map(({ panel }) => panel._layoutConvId));
    const homes = new Map<string | null, Workspace>();
    for (const workspace of spaces.list().toReversed()) for (const id of workspace.panels) homes.set(id, workspace);
    const { questions, stalled, holders } = readTasks(hosts, running);

    return function see(card: KanbanCard): Seen {
      const { id, agentConvId } = card;
      const isManagers = !agentConvId || (index !== undefined && chats.isWhole() && !known.has(agentConvId));
      const host = isManagers ? manager : byChat.get(agentConvId);
      const home = isManagers ? undefined : homes.get(agentConvId);
      const ofChat = <T>(ask: (chat: ChatHost) => T, otherwise: T) => (host ? ask(host) : otherwise);

      return {
        card,
        host,
        get holder() {
          return [...(holders.get(id)?.keys() ?? [])].find(({ panel }) => panel.convId);
        },
        get isDone() {
          return board.kbEnHechos(card);
        },
        get isDelivering() {
          return parts.play.isDelivering(card);
        },
        question: questions.get(id),
        isAsking: questions.has(id),
        isStalled: stalled.has(id),
        get isStopped() {
          return !isManagers && ofChat(runner.stops.isUserStopped, false);
        },
        get isAtWork() {
          return parts.owners.kbCardWorking(card) || kbSuAgenteSigue(hosts, card);
        },
        isManagers,
        get task() {
          const ofCard = holders.get(id);
          const here = host && ofCard?.get(host);
          if (here) return here;
          if (ofCard) return isManagers && !agentConvId && this.holder ? 'elsewhere' : 'taken';
          const isLost = index && card.executionId && isUntouched(card) && !host?.panel._hydrating;
          // The manager takes over from an agent that was deleted.
          return isLost && isManagers === !agentConvId ? 'unsent' : 'taken';
        },

        panel: host ? 'open' : loading.has(agentConvId) ? 'loading' : 'none',
        isIndexLoaded: index !== undefined && (chats.isWhole() || known.has(agentConvId)),
        loadTicks: state._kbHydWait.get(id) ?? 0,
        home,
        hasHome: home !== undefined,
        isHomeMounted: home !== undefined && spaces.isMounted(home.id),
        get isRebuilding() {
          return tick.hasBuilt || spaces.isRebuilding();
        },
        get mayBuildHome() {
          const locked = home && state._kbAutoOpened.get(home.id);
          const next = home && state._kbEsperaIntento.get(home.id)?.proximo;
          return home !== undefined && watched >= Math.max(locked ?? 0, next ?? 0);
        },
        waited: watched - (state._kbEsperaWs.get(id) ?? watched),

        get chat() {
          if (!host || started.has(host)) return 'working';
          return standingOf(host, isManagers || chats.hasWorkspaceFolder(host));
        },
        get isDue() {
          return watched >= (state.kbPingState.get(id) ?? watched) && clock.now() >= (card.nudgeAfter ?? 0);
        },
        get isUnanswered() {
          if (!host || !lastIsUnanswered(host.history())) return false;
          const cut = runner.tasks.tarjetasDeLoCortado(host.history());
          return cut.length === 0 || cut.includes(id);
        },
        get isInterrupted() {
          const isOwn = host && card.runReqId && card.runReqId === host.panel.reqId;
          return Boolean(isOwn && troubleOf(host.history()).liveError);
        },
        get saysDone() {
          return ofChat((chat) => _dijoHecho(chat.history()), false);
        },
      };
    };
  };
}
