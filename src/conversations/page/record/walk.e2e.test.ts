// A user who does anything at any moment, over a store that answers late, out of order or not at all.
import { buildSync } from 'esbuild';
import { expect, test } from 'vitest';
import { type ChatPage, chatPages } from '../../../../test/chat-page.ts';
import type { randomFrom } from '../../../../test/random.ts';
import type { TurnRequest } from '../../../turns/records.ts';
import { waits } from '../../../turns/waits.ts';
import type { SentConversation } from '../../channels.ts';
import type { createNamedLists } from '../../main/named-lists.ts';
import type { ChatMessage, Conversation, ConversationIndexEntry } from '../../records.ts';
import type { ChatPanel } from '../panels/panel.ts';

const open = chatPages();

const STEPS = 400;

const CODE = buildSync({
  stdin: {
    contents: "export * from './src/conversations/main/named-lists.ts'; export * from './test/random.ts';",
    resolveDir: '.',
  },
  bundle: true,
  write: false,
  globalName: 'code',
}).outputFiles[0]?.text;

interface Call {
  member: string;
  args: unknown[];
  outcome?: PromiseWithResolvers<unknown>;
}

interface Globals {
  fakeCalls: Call[];
  fakeAnswers: Map<string, unknown>;
  /** The main process's own part in a save, and the user's whims. */
  code: { createNamedLists: typeof createNamedLists; randomFrom: typeof randomFrom };
}

type Inside = ChatPage['inside'] extends { jsonValue(): Promise<infer Features> } ? Features : never;

/** Runs in the page. Answers nothing, or the first broken rule after the steps that led to it. */
async function walk(
  { conversations: c, workspaces: w, turns, context }: Inside,
  [seed = 1, steps = 0, lastWords = 0]: number[],
) {
  const { chatState } = c;
  const { fakeCalls, fakeAnswers, code } = window as unknown as Globals;
  const { below, pick: any } = code.randomFrom(seed);
  /** The note of a stopped turn counts as the reason that it gives. */
  const plain = (text = '') => text.trim().replace(/^⚠.*\((.*)\)\.$/, '$1');
  const BY_USER = 'lo detuviste tú';
  const textsOf = (messages: ChatMessage[] = []) =>
    messages.filter(({ _hidden, _system }) => !_hidden && !_system).map(({ content }) => plain(content));
  let now = 1;
  const { after } = context.clock;
  context.clock.now = () => ++now;
  // However late its answer comes, a panel that was taken away waits for it.
  context.clock.after = (ms, run) => (ms === lastWords ? () => {} : after(ms, run));

  /** What each chat must hold, and what the store does hold. */
  const said = new Map(chatState.conversations.map(({ id }) => [id, [`${id}?`, `${id}!`]]));
  const store = new Map<string, Conversation['messages']>();
  /** What each chat's queue holds. */
  const waiting = new Map<string, string[]>();
  for (const [id, texts] of said)
    store.set(
      id,
      texts.map((content, at) => ({ role: at ? 'assistant' : 'user', content })),
    );
  /** Their last save failed. Two in a row never do. */
  const refused = new Set<string>();
  /** Why each turn was stopped. */
  const stopped = new Map<string, string>();
  const late: (() => unknown)[] = [];
  const log: string[] = [];
  const lists = code.createNamedLists();
  const unknown = { ok: false, error: 'unknown_history' };
  let failing = true;
  let misled: string | undefined;

  // As in the main process, calls take effect in the order in which they left. Only their answers come late.
  function serve({ member, args, outcome }: Call): void {
    const [id = '', second = ''] = args as string[];
    if (member === 'convGet') {
      const messages = structuredClone(store.get(id) ?? []);
      lists.remember(id, second, messages);
      const fails = failing && below(5) === 0;
      late.push(() => {
        log.push(`${fails ? 'failed read' : 'read'} ${id}`);
        if (fails) outcome?.reject(new Error('roto'));
        else outcome?.resolve(messages);
      });
    } else if (member === 'convUpsert' || member === 'convUpsertSync') {
      const { id } = args[0] as SentConversation;
      if (failing && below(10) === 0) lists.forget(id);
      const messages = lists.complete(args[0] as SentConversation)?.messages;
      if (!messages) {
        outcome?.resolve(unknown);
        return;
      }
      if (!said.has(id)) said.set(id, textsOf(messages));
      const queue = waiting.get(id) ?? [];
      // What was written after a stop goes ahead of what had waited before.
      const next = queue.indexOf(textsOf(messages).at(-1) ?? '');
      if (next >= 0) said.get(id)?.push(...queue.splice(next, 1));
      const mayFail = failing && member === 'convUpsert';
      if (!refused.delete(id) && mayFail && below(20) === 0) {
        refused.add(id);
        log.push(`failed save ${id}`);
        outcome?.reject(new Error('roto'));
      } else {
        store.set(id, messages);
        outcome?.resolve({ ok: true });
      }
    } else if (member === 'convSaveMeta') {
      for (const id of store.keys()) if (!(args[0] as Conversation[]).some((chat) => chat.id === id)) store.delete(id);
    } else if (member === 'abort') {
      stopped.set(id, second);
    } else if (member === 'requestTurn') {
      const { reqId = '', convId = '', changes, ...request } = args[0] as TurnRequest;
      const messages = changes ? lists.messagesOf(convId, changes) : request.messages;
      if (!messages) {
        outcome?.resolve(unknown);
        return;
      }
      if (`${textsOf(messages)}` !== `${said.get(convId)}`) misled = `${convId} asked with ${textsOf(messages)}`;
      late.push(() => {
        const text = `respuesta ${++now}`;
        const abortReason = stopped.get(reqId) ?? null;
        said.get(convId)?.push(abortReason ?? text);
        const ending = { aborted: abortReason !== null, abortReason };
        outcome?.resolve({ ok: true, text, tokens: 0, trabajadoMs: 0, actions: [], ...ending });
        log.push(`${text} for ${convId}`);
      });
    }
  }
  for (const member of ['convUpsert', 'convUpsertSync']) fakeAnswers.delete(member);

  async function settle(): Promise<void> {
    do {
      for (const call of fakeCalls.splice(0)) serve(call);
      await scheduler.postTask(() => {}, { priority: 'user-blocking' });
    } while (fakeCalls.length > 0);
  }

  function brokenRule(atRest: boolean): string | undefined {
    if (misled) return misled;
    const { WORKSPACES, wsCache, activeWsId } = w.workspaceState;
    const live = c.allLivePanels();
    for (const [id, texts] of said) {
      const holders = live.filter((panel) => c.holdsChat(panel, id));
      const homes = WORKSPACES.filter(({ panels }) => panels.includes(id));
      if (chatState.deletedConvs.has(id)) {
        if (store.has(id) || holders.length + homes.length > 0) return `${id} outlived its deletion`;
        continue;
      }
      if (!refused.has(id) && `${textsOf(store.get(id))}` !== `${texts}`)
        return `${id} is stored as ${textsOf(store.get(id))}, not ${texts}`;
      if (holders.length > 1) return `${id} is in two panels`;
      if (WORKSPACES.flatMap(({ panels }) => panels).filter((listed) => listed === id).length > 1)
        return `${id} is listed twice`;
      const [panel] = holders;
      if (panel?.convId !== id || panel._hydrating) continue;
      if (`${textsOf(panel.history)}` !== `${texts}`) return `${id} holds ${textsOf(panel.history)}, not ${texts}`;
      const drawn = [...panel.messages.querySelectorAll('.msg:not(.queued)')].map((el) =>
        plain(el.firstElementChild?.textContent),
      );
      if (`${drawn.slice(-30)}` !== `${texts.slice(-30)}`) return `${id} shows ${drawn}, not ${texts}`;
      const home = chatState.panels.includes(panel)
        ? activeWsId
        : [...wsCache].find(([, { panels }]) => panels.includes(panel))?.[0];
      if (homes[0]?.id !== home) return `${id} is open in ${home} and listed in ${homes[0]?.id}`;
      if (c.convOf(id)?.folder !== homes[0]?.folder)
        return `${id} is open in ${home} with the folder ${c.convOf(id)?.folder}`;
    }
    if (
      live.some(
        ({ convId, history, messages }) => !convId && history.length + messages.querySelectorAll('.msg').length > 0,
      )
    )
      return 'messages without a chat';
    if (atRest && live.some((panel) => panel.busy || panel._hydrating || panel._layoutConvId))
      return 'a panel never rests';
    if (document.querySelectorAll('#panels .messages').length !== chatState.panels.length)
      return 'the screen has other panels';
    return undefined;
  }

  const hasRoom = () => chatState.panels.length < 5;
  const moves: Record<string, (panel: ChatPanel, chat: ConversationIndexEntry | undefined, wsId: string) => unknown> = {
    send(panel) {
      const text = `mensaje ${++now}`;
      panel.input.value = text;
      turns.turnRunner.sendMessage(panel);
      const isTaken = !panel.input.value;
      panel.input.value = '';
      const { convId } = panel;
      if (!isTaken || !convId) return;
      if (panel.history.some((message) => message.text === text)) said.get(convId)?.push(text);
      else waiting.set(convId, [...(waiting.get(convId) ?? []), text]);
    },
    stop(panel) {
      if (!panel.busy) return;
      turns.turnRunner.markUserStopped(panel);
      c.abortTurn(panel, BY_USER);
    },
    open: (_, chat) => chat && c.openConvFromSearch(chat),
    drop: (panel, chat) => chat && c.loadConversation(panel, chat),
    close: (panel) => c.closePanel(panel),
    undo: () => c.runUndo(),
    add: () => hasRoom() && c.createPanel(),
    enter: (_, __, wsId) => w.openWorkspace(wsId),
    move: (panel, _, wsId) => c.moverAOtroEspacio(panel, wsId),
    model: (panel) => c.setPanelModel(panel, any(['gpt-5.5', null])),
    half: (panel) => c.setHalfView(panel, !c.isHalfPanel(panel)),
    remove: (panel) => c.requestDelete(panel),
    erase: (_, chat) => chat && c.requestDeleteConv(chat.id),
    duplicate: (panel) => hasRoom() && c.requestDuplicate(panel),
    merge: (panel) => hasRoom() && c.requestMerge([...new Set([panel, any(chatState.panels)])]),
    yes: () => document.getElementById('confirmYes')?.click(),
    answer: () => late.splice(below(late.length), 1)[0]?.(),
  };
  const often = 'send send open drop close close undo undo undo answer answer answer answer answer'.split(' ');
  const names = [...Object.keys(moves), ...often];

  w.openWorkspace('w1');
  for (let step = 0; step < steps || late.length > 0; step++) {
    failing = step < steps;
    const name = failing ? any(names) : 'answer';
    const panel = any(chatState.panels);
    const chat = any(c.convsInHistoryScope());
    const wsId = any(w.workspaceState.WORKSPACES).id;
    const shown = chatState.panels.map(({ convId, _layoutConvId }) => [convId, _layoutConvId].join('→'));
    log.push(
      `${w.workspaceState.activeWsId} [${shown}] ${name} ${chatState.panels.indexOf(panel)} ${chat?.id} ${wsId}`,
    );
    moves[name]?.(panel, chat, wsId);
    await settle();
    const broken = brokenRule(late.length === 0);
    if (broken) return [...log.slice(-40), broken].join('\n');
  }
  return undefined;
}

test.each([1, 2, 3])('no message is lost and no chat shows in the wrong place (walk %i)', async (seed) => {
  const spaces = [['a', 'b'], ['c'], []].map((panels, at) => ({
    id: `w${at + 1}`,
    name: 'w',
    folder: `/data/${at + 1}`,
    panels,
  }));
  const chats = Object.entries({ a: 1, b: 1, c: 2, d: 1, e: 2 }).map(([id, at]) => ({ id, folder: `/data/${at}` }));
  const { inside, api, page } = await open({ panels: 0, spaces, chats });
  await api.always('wsResolve', { ok: true });
  await page.evaluate(`${CODE}; Object.assign(window, { code, fakeListsAreKnown: true }); 0`);
  expect(await inside.evaluate(walk, [seed, STEPS, waits.lastWords])).toBeUndefined();
});
