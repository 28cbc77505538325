// Which agents each turn was told of. Before its reply comes, panels close, move and open, and chats get other names.
import { randomBase36 } from '../../../base/ids.ts';
import { parseJsonList } from '../../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../../base/storage.ts';
import { titleOf } from '../../../conversations/actions/listing.ts';
import { allLivePanels, type ChatPanel, chatIdOf, convOf } from '../../../conversations/page/index.ts';
import { TOLD_MAX } from '../../../outcome/directives/targets.ts';

const KEY = 'toldAgents';
/** As many turns as the engine keeps. */
const KEPT_MAX = 100;

type Told = [chat: string, title: string];

export function titleIn(panel: ChatPanel): string {
  const chat = convOf(chatIdOf(panel));
  return chat ? titleOf(chat) : '';
}

/** `outside` is read at the first turn. */
export function createTold(outside: { readonly storage: KeyValueStorage }) {
  /** By the turn's request. They lie in page storage, too: the application may start again before the reply. */
  let turns: Map<string, Told[]> | undefined;
  /** What a chat without an id is known by while this page lives. Another one in its panel has another list. */
  const newChats = new WeakMap<ChatPanel['history'], string>();

  function toldTurns(): Map<string, Told[]> {
    turns ??= new Map(parseJsonList(readStored(outside.storage, KEY)) as [string, Told[]][] | undefined);
    return turns;
  }

  function nameOf(panel: ChatPanel): string {
    const name = chatIdOf(panel) ?? newChats.get(panel.history) ?? randomBase36(11);
    if (!chatIdOf(panel)) newChats.set(panel.history, name);
    return name;
  }

  return {
    /** Notes that the turn of `caller` is now told of these agents, in this order. */
    note({ reqId }: ChatPanel, panels: readonly ChatPanel[]): void {
      if (!reqId) return;
      const known = toldTurns();
      known.delete(reqId);
      known.set(
        reqId,
        panels.map((panel) => [nameOf(panel), titleIn(panel).slice(0, TOLD_MAX)]),
      );
      for (const old of [...known.keys()].slice(0, -KEPT_MAX)) known.delete(old);
      writeStored(outside.storage, KEY, JSON.stringify([...known]));
    },

    /** Those agents, by the titles that the turn knows. One whose chat is no longer open has no panel. */
    agents({ reqId }: ChatPanel): { panel: ChatPanel | undefined; title: string }[] {
      const live = allLivePanels();
      return (toldTurns().get(reqId ?? '') ?? []).map(([name, title]) => ({
        panel: live.find((panel) => chatIdOf(panel) === name || newChats.get(panel.history) === name),
        title,
      }));
    },
  };
}
