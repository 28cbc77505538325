// What a tick finds. Chats, workspaces and index are gone through once, and a card's own state as its turn comes: the
// card before it may have set the same agent to work.
import { kbSuAgenteSigue } from '../../board/lifecycle/own-agent.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { lastIsUnanswered } from '../../conversations/unanswered.ts';
import type { Workspace } from '../../workspaces/records.ts';
import type { CardParts } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import type { CardView } from './decide.ts';
import { _dijoHecho, hasFailedOn, standingOf } from './standing.ts';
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

export const isRunning = ({ runState }: KanbanCard) => runState === 'running';

export interface Tick {
  /** Now, as the watchdog counts its own waits. */
  readonly watched: number;
  /** Chats in which this tick has started a turn, also one that has yet to begin. */
  readonly started: Set<ChatHost>;
  /** This tick has built a workspace, which is enough for the page to bear at once. */
  hasBuilt: boolean;
}

/** Asks each chat once: an answer takes reading page storage or a whole history, and a chat may have many cards. */
function oncePerChat<Answer>(ask: (chat: ChatHost) => Answer): (chat: ChatHost) => Answer {
  const answers = new Map<ChatHost, Answer>();
  return (chat) => {
    const answer = answers.get(chat) ?? ask(chat);
    answers.set(chat, answer);
    return answer;
  };
}

/** Looks at the cards of a tick. Agents that come with a workspace which the tick builds are found by the next one. */
export function createLook({ board, chats, clock, runner, spaces }: CardPorts, parts: CardParts) {
  const { state } = parts;

  return function look(cards: readonly KanbanCard[], tick: Tick) {
    const { watched, started } = tick;
    const hosts = chats.all();
    const manager = chats.manager();
    const index = chats.index();
    const known = new Map(index?.map((chat) => [chat.id, chat]));
    const { inOnePass, kbIsZuvRouted } = parts.owners;
    const managers = inOnePass(() => new Set(cards.filter(kbIsZuvRouted)));
    const running = new Map(cards.filter(isRunning).map((card) => [card.id, card]));
    const byChat = new Map<string, ChatHost>();
    for (const host of hosts.toReversed()) if (host.panel.convId) byChat.set(host.panel.convId, host);
    const loading = new Set(hosts.map(({ panel }) => panel._layoutConvId));
    const homes = new Map<string | null, Workspace>();
    for (const workspace of spaces.list().toReversed()) for (const id of workspace.panels) homes.set(id, workspace);
    // By day there may be many long chats and no card at work.
    const { questions, stalled, holders } = readTasks(running.size > 0 ? hosts : [], running);

    const isStopped = oncePerChat(runner.stops.isUserStopped);
    const isWaiting = oncePerChat((chat) => runner.tasks.taskWaitOnly(chat));
    const cardsAskedOf = oncePerChat((chat) => {
      const asked = chat.history().filter(({ role }) => role === 'user');
      return new Set(runner.tasks.taskCardIds(asked, true, true));
    });

    let card: KanbanCard;
    let isManagers: boolean;
    let host: ChatHost | undefined;
    let home: Workspace | undefined;
    const ofChat = <T>(ask: (chat: ChatHost) => T, otherwise: T) => (host ? ask(host) : otherwise);

    /** What is known of the card that was seen last. Hundreds of such records would take longer to make than to ask. */
    const seen: Seen = {
      get card() {
        return card;
      },
      get host() {
        return host;
      },
      get holder() {
        return [...(holders.get(card.id)?.keys() ?? [])].find(({ panel }) => panel.convId);
      },
      get isDone() {
        return board.kbEnHechos(card);
      },
      get isDelivering() {
        return parts.play.isDelivering(card);
      },
      get question() {
        return questions.get(card.id);
      },
      get isAsking() {
        return questions.has(card.id);
      },
      get isStalled() {
        return stalled.has(card.id);
      },
      get isStopped() {
        return !isManagers && ofChat(isStopped, Boolean(known.get(card.agentConvId)?.userStopped));
      },
      get isAtWork() {
        return parts.owners.kbCardWorking(card) || kbSuAgenteSigue(hosts, card);
      },
      get isManagers() {
        return isManagers;
      },
      get isPlaced() {
        return Boolean(card.workspaceId || card.workspaceName);
      },
      get isAgentGone() {
        return isManagers && Boolean(card.agentConvId);
      },
      get isLeftAlone() {
        return parts.owners.isLeftAlone(card);
      },
      get task() {
        const ofCard = holders.get(card.id);
        const here = host && ofCard?.get(host);
        if (here) return here;
        if (ofCard) return isManagers && this.holder ? 'elsewhere' : 'taken';
        const isLost = index && card.executionId && isUntouched(card) && !host?.panel._hydrating;
        return isLost ? 'unsent' : 'taken';
      },

      get panel() {
        if (host) return 'open';
        return loading.has(card.agentConvId) ? 'loading' : 'none';
      },
      get isInIndex() {
        return known.has(card.agentConvId);
      },
      get loadTicks() {
        return state._kbHydWait.get(card.id) ?? 0;
      },
      get home() {
        return home;
      },
      get hasHome() {
        return home !== undefined;
      },
      get isHomeMounted() {
        return home !== undefined && spaces.isMounted(home.id);
      },
      get isRebuilding() {
        return tick.hasBuilt || spaces.isRebuilding();
      },
      get mayBuildHome() {
        const locked = home && state._kbAutoOpened.get(home.id);
        const next = home && state._kbEsperaIntento.get(home.id)?.proximo;
        return home !== undefined && watched >= Math.max(locked ?? 0, next ?? 0);
      },
      get waited() {
        return watched - (state._kbEsperaWs.get(card.id) ?? watched);
      },

      get chat() {
        if (!host || started.has(host)) return 'working';
        return standingOf(host, isManagers || chats.hasWorkspaceFolder(host));
      },
      get isWaiting() {
        return ofChat(isWaiting, false);
      },
      get isDue() {
        return watched >= (state.kbPingState.get(card.id) ?? watched) && clock.now() >= (card.nudgeAfter ?? 0);
      },
      get isUnanswered() {
        if (!host || !lastIsUnanswered(host.history())) return false;
        const cut = runner.tasks.tarjetasDeLoCortado(host.history());
        return cut.length === 0 || cut.includes(card.id);
      },
      get isInterrupted() {
        return ofChat((chat) => hasFailedOn([card], chat), false);
      },
      get saysDone() {
        // Else it speaks of other work: the user has just given it the card.
        return ofChat((chat) => _dijoHecho(chat.history()) && cardsAskedOf(chat).has(card.id), false);
      },
    };

    return function see(next: KanbanCard): Seen {
      card = next;
      isManagers = managers.has(card);
      host = isManagers ? manager : byChat.get(card.agentConvId);
      home = isManagers ? undefined : homes.get(card.agentConvId);
      return seen;
    };
  };
}
