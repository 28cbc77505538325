// Which agents each turn was told of. Before its reply comes, panels close, move and open, and chats get other names.
import { randomBase36 } from '../../../base/ids.ts';
import { parseJsonList } from '../../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../../base/storage.ts';
import { titleOf } from '../../../conversations/actions/listing.ts';
import { allLivePanels, type ChatPanel, chatIdOf, convOf, isSharedChat } from '../../../conversations/page/index.ts';
import { harnessRedriven } from '../../../outcome/assembly.ts';

const KEY = 'toldAgents';
/** As many turns as the engine keeps. */
const KEPT_MAX = 100;
/** Nobody writes a longer title out. */
const TITLE_MAX = 1000;

type Told = [chat: string, title: string, isShared?: boolean];

export interface ToldAgent {
  /** Absent once its chat is not open any more. */
  panel: ChatPanel | undefined;
  title: string;
  /** The id of its chat, if it had one by then. */
  chatId: string;
  /** Whether others read the chat by then. */
  wasShared: boolean;
}

/** The title of the panel's chat, or the name that its user has given it before its first message. */
export function titleIn(panel: ChatPanel): string {
  const chat = convOf(chatIdOf(panel));
  return chat ? titleOf(chat) : (panel._pendingTitle ?? '');
}

/** `outside` is read at the first turn. */
export function createTold(outside: { readonly storage: KeyValueStorage }) {
  /** By the turn's request. They lie in page storage, too: the application may start again before the reply. */
  let turns: Map<string, readonly Told[]> | undefined;
  /** What a chat without an id is known by while this page lives. Another one in its panel has another list. */
  const newChats = new WeakMap<ChatPanel['history'], string>();

  function toldTurns(): Map<string, readonly Told[]> {
    turns ??= new Map(parseJsonList(readStored(outside.storage, KEY)) as [string, Told[]][] | undefined);
    return turns;
  }

  const isIn = (panel: ChatPanel, name: string) => chatIdOf(panel) === name || newChats.get(panel.history) === name;

  const agentsIn = (agents: readonly Told[], panels: readonly ChatPanel[]): ToldAgent[] =>
    agents.map(([name, title, wasShared = false]) => {
      return { panel: panels.find((panel) => isIn(panel, name)), title, chatId: name, wasShared };
    });

  function toldOf(panel: ChatPanel): Told {
    const name = chatIdOf(panel) ?? newChats.get(panel.history) ?? randomBase36(11);
    if (!chatIdOf(panel)) newChats.set(panel.history, name);
    const title = titleIn(panel).slice(0, TITLE_MAX);
    return isSharedChat(chatIdOf(panel)) ? [name, title, true] : [name, title];
  }

  /**
   * What the agent was told before it was sent back to its reply. What that could not deliver may come again, word for
   * word, so each number still means the same chat.
   */
  function toldBefore({ history }: ChatPanel): readonly Told[] {
    const reply = harnessRedriven(history) && history.findLast(({ _directiveIntent }) => _directiveIntent);
    return (reply && toldTurns().get(reply._directiveIntent?.requestId ?? '')) || [];
  }

  function keep(reqId: string, agents: readonly Told[]): void {
    const known = toldTurns();
    known.delete(reqId);
    known.set(reqId, agents);
    for (const old of [...known.keys()].slice(0, -KEPT_MAX)) known.delete(old);
    writeStored(outside.storage, KEY, JSON.stringify([...known]));
  }

  return {
    /** Notes that the turn of `caller` is now told of these agents, and answers them in the order of their numbers. */
    note(caller: ChatPanel, panels: readonly ChatPanel[]): ToldAgent[] {
      const before = toldBefore(caller);
      const known = before.map((one) => {
        const panel = panels.find((live) => isIn(live, one[0]));
        return panel ? toldOf(panel) : one;
      });
      const isNew = (panel: ChatPanel) => !before.some(([name]) => isIn(panel, name));
      const agents = [...known, ...panels.filter(isNew).map(toldOf)];
      if (caller.reqId) keep(caller.reqId, agents);
      return agentsIn(agents, panels);
    },

    /** Those agents, by the titles that the turn knows. */
    agents: ({ reqId }: ChatPanel) => agentsIn(toldTurns().get(reqId ?? '') ?? [], allLivePanels()),
  };
}
