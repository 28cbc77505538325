// Cards reach their agents one after another, in the order of their ▶: so two of one title share a new agent, and none
// overtakes another on the way to the same chat.
import { attemptAsync } from '../../base/answer.ts';
import { pause, within } from '../../base/clock.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { CardPorts } from '../ports.ts';
import type { Attempts, CardRun } from './attempts.ts';
import type { Deliverers } from './deliverers.ts';
import { hasTask, keepRuns, leftRuns } from './left.ts';
import { chatsFor, kbFindAgentForCard, placeOf } from './matching.ts';

const notStarted = (wayOn: string) => `La tarjeta no pudo iniciarse — ${wayOn}`;
const TRY_AGAIN = notStarted('pulsa ▶ de nuevo');
/** What another ▶ alone does not help against. The card says it, too. */
const noWorkspace = (hasAgent: boolean) =>
  `su espacio de trabajo no existe: elige ${hasAgent ? 'otro' : 'un'} agente y pulsa ▶`;
/** It may be missing, on a disk that is away, or not let in. The workspace itself tells which. */
const NO_FOLDER = 'no se puede usar la carpeta de su espacio de trabajo: ábrelo para ver por qué y pulsa ▶';

/** The time between two looks at whether the chats and their workspaces are there. */
const LOOK_MS = 500;

/** How long a failed start waits for the word on its folder. A drive may never answer. */
const FOLDER_MS = 5000;

export function createDeliveryQueue(
  ports: CardPorts,
  { cardAtWork, kbEntregaEnOrden }: Attempts,
  { bindTo, kbRunCardOnAgent, kbRunCardOnNewAgent, kbRunZuvGroup }: Deliverers,
) {
  const { agents, board, chats, clock, runner, spaces, storage, toast } = ports;
  /** The runs to deliver, in the order of their ▶, each until its delivery has ended. */
  const _kbResolveQueue = new Set<CardRun>();
  /** The runs that the page before has left, until this one has its chats. */
  const left = new Set(leftRuns(storage));
  /** The runs that were delivered, while the disk may not have the chat yet. */
  const unproven = new Set<CardRun>();
  let _kbResolving = false;

  const keep = () => keepRuns(storage, [...unproven, ...left, ..._kbResolveQueue]);

  function kbFailCardStart(card: KanbanCard, isUnseen: boolean, obstacle: string | undefined): void {
    Object.assign(card, { runState: 'idle', runReqId: null, updatedAt: clock.now() });
    if (isUnseen || obstacle) board.kbAParaRevisar(card, obstacle ?? TRY_AGAIN);
    board.save();
    board.repaint();
    toast(obstacle ? notStarted(obstacle) : TRY_AGAIN);
  }

  const agentOf = ({ agentConvId }: KanbanCard) => chats.index()?.find(({ id }) => id === agentConvId);

  /** What the user has to see to before the card can start. */
  async function obstacleTo(card: KanbanCard): Promise<string | undefined> {
    const agent = agentOf(card);
    const place = placeOf(card, agent, spaces.list());
    if (place === null) return noWorkspace(agent !== undefined);
    const hasFolder = !place || (await within(clock, FOLDER_MS, agents.hasFolder(place.id), true));
    return hasFolder ? undefined : NO_FOLDER;
  }

  /** The chat that has the card's task. A page that ended right after the delivery has not stored whose the card is. */
  const holderOf = (card: KanbanCard) => chats.all().find((host) => hasTask(host, card));

  /** Whether the card has an agent now: its own, the one that has its task, or one that is found by the card's title. */
  function findAgent(card: KanbanCard, holder: ChatHost | undefined): boolean {
    if (agentOf(card)) return true;
    const chat =
      chats.index()?.find(({ id }) => id === holder?.panel.convId) ??
      kbFindAgentForCard(card.title, chatsFor(card, ports));
    if (chat) bindTo(card, chat, placeOf(card, chat, spaces.list()) ?? undefined);
    return chat !== undefined;
  }

  /** Brings a card to an agent, and answers the chat that has got the task. */
  async function deliver(run: CardRun, card: KanbanCard): Promise<ChatHost | undefined> {
    const holder = run.isUnseen && !agentOf(card) ? holderOf(card) : undefined;
    if (holder && holder.panel === chats.manager()?.panel) return holder;
    const hasAgent = findAgent(card, holder);
    let given = await kbEntregaEnOrden(run, hasAgent ? kbRunCardOnAgent : kbRunCardOnNewAgent);
    // The manager works in no project.
    const isAnywhere = placeOf(card, undefined, spaces.list()) === undefined;
    if (!given && !hasAgent && isAnywhere) given = await kbEntregaEnOrden(run, kbRunZuvGroup);
    return given === 'tope' ? undefined : given;
  }

  /**
   * Whether it is certain which agent the card has. Until the index is there, and whole, one that is not found may
   * still exist.
   */
  const isKnown = (card: KanbanCard) =>
    chats.index() !== undefined && (!card.agentConvId || chats.isWhole() || agentOf(card) !== undefined);

  /**
   * Sees to one run, and answers the chat that has got its task. A card that no chat has got rests, and the user hears
   * of it.
   */
  async function serve(run: CardRun): Promise<ChatHost | undefined> {
    const card = cardAtWork(run);
    if (!card) return undefined;
    const canTell = isKnown(card);
    // The watchdog waits for such an agent.
    if (!canTell && run.isUnseen) return undefined;
    const host = canTell ? await deliver(run, card) : undefined;
    if (host) return host;
    const obstacle = canTell ? await obstacleTo(card) : undefined;
    const failed = cardAtWork(run);
    if (failed) kbFailCardStart(failed, run.isUnseen, obstacle);
    return undefined;
  }

  /** Keeps the run for a later page until the disk has the chat with its task. */
  async function prove(run: CardRun, host: ChatHost): Promise<void> {
    unproven.add(run);
    if (await attemptAsync(() => host.saveProven({}))) unproven.delete(run);
    keep();
  }

  async function serveAll(): Promise<void> {
    if (_kbResolving) return;
    _kbResolving = true;
    for (const run of _kbResolveQueue) {
      // The board is written first: after a kill, no chat may have a task that the board knows nothing of.
      await pause(clock, 0);
      // One that breaks leaves its card to the watchdog.
      const host = await attemptAsync(() => serve(run));
      _kbResolveQueue.delete(run);
      if (host) void prove(run, host);
      else keep();
    }
    _kbResolving = false;
  }

  /**
   * Delivers what the page before has left, once the chats are there: before that, nobody could tell which of them has
   * a card's task.
   */
  async function goOnWithLeft(): Promise<void> {
    while (!chats.index() || spaces.list().length === 0 || spaces.isRebuilding()) await pause(clock, LOOK_MS);
    for (const run of left) {
      if (!runner.newcomers.mayGoOn('card', run.cardId)) continue;
      _kbResolveQueue.add(run);
      left.delete(run);
    }
    await serveAll();
    start();
  }

  /** Goes on with the deliveries that the page before has left. */
  function start(): void {
    if (left.size > 0) clock.after(LOOK_MS, () => void goOnWithLeft());
  }

  return {
    isDelivering: ({ id, executionId }: KanbanCard) =>
      [...left, ..._kbResolveQueue].some(({ cardId, ejec }) => cardId === id && ejec === executionId),

    add(cards: readonly KanbanCard[], { isUnseen = false } = {}): void {
      for (const { id, executionId } of cards) _kbResolveQueue.add({ cardId: id, ejec: executionId, isUnseen });
      keep();
      void serveAll();
    },

    start,
  };
}
