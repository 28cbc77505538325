/*
 * Plays the same cases against three ways to keep a chat: an agent's panel on the conversation
 * store, a chat held in memory, and the manager's in page storage. Each case is a function of a
 * `Played`, which an opener builds afresh, so it knows only the host, its panel and a few handles
 * on what was stored. A separate last test loads a panel with the leftovers of a turn and checks
 * what remains once its chat is left.
 */
import { expect, test } from 'vitest';
import { memoryChat } from '../../../test/chat-host.ts';
import { startStore } from '../../../test/conversations.ts';
import { memoryStorage } from '../../../test/runner.ts';
import { systemClock } from '../../base/clock.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import { outside as outsideOfChat } from '../../chat/page/outside.ts';
import { storedManagerChat } from '../../manager/chat/host.ts';
import { leaveQueue } from '../../turns/runner/queue/leaving.ts';
import { updateLock } from '../../updates/page/index.ts';
import type { LiveChat } from '../live/chat.ts';
import type { ChatHost } from '../live/host.ts';
import { checkpointKey } from '../record/sent.ts';
import { storedQueue } from '../record/stored-queues.ts';
import type { ChatMessage, Conversation, QueuedMessage } from '../records.ts';
import { agentHost } from './agent-host.ts';
import { chatState } from './index.ts';
import { modeloDeTarjetasDelTurno } from './model/card-model.ts';
import { hostOf, serveAgents } from './panels/hosts.ts';
import { outside } from './panels/outside.ts';
import type { ChatPanel } from './panels/panel.ts';
import { leaveChat } from './record/clear.ts';

interface Played {
  host: ChatHost;
  panel: LiveChat;
  storage: KeyValueStorage;
  refuseWrites(): void;
  /**
   * Reads the stored chat past the host, so that a case need not take the host's word for what it
   * saved.
   */
  onDisk(convId: string): Promise<Partial<Conversation> | null | undefined>;
}

function inMemory(): Played {
  const storage = memoryStorage();
  const { host, panel, disk } = memoryChat([], null, systemClock, storage);
  return {
    host,
    panel,
    storage,
    refuseWrites: () => Object.assign(disk, { refuses: true }),
    onDisk: async (convId) => disk.chats.get(convId),
  };
}

/** The manager's. */
function inStorage(): Played {
  const played = inMemory();
  const { storage, panel } = played;
  const stored = storedManagerChat({ storage, clock: systemClock }, panel, []);
  // The manager's members are spread last and replace those of the memory host. `onDisk` and
  // `refuseWrites` still speak of the memory disk, so this player gets only cases that use
  // neither.
  return { ...played, host: { ...played.host, ...stored } };
}

/** An agent's panel on the store itself. */
function inPage(): Played {
  const { ask, disk } = startStore();
  const api = {
    convUpsert: (...args: unknown[]) => ask('conv:upsert', ...args),
    convUpsertSync: (...args: unknown[]) => ask('conv:upsert-sync', ...args),
  };
  const storage = memoryStorage();
  const context = { api, storage, clock: systemClock } as never;
  // Both objects are shared by their modules, so they are filled before a host is asked for, and
  // again for each case.
  for (const ports of [outside, outsideOfChat]) {
    Object.assign(ports, context, {
      updates: updateLock,
      tasks: { taskWaitOnly: () => false },
      board: { cards: () => [], kbTrasEscribir() {}, refreshKbAgentPills() {} },
      managerView: { scheduleRenderZuvBoard() {} },
    });
  }
  serveAgents(agentHost);
  chatState.conversations = [];
  const sendBtn = { classList: { toggle() {} } };
  const panel = { convId: null, history: [], queue: [], model: null, busy: false, sendBtn } as unknown as ChatPanel;
  // Emptied in place, so that code which already holds the array sees the new panel.
  chatState.panels.splice(0, chatState.panels.length, panel);
  return {
    host: hostOf(panel),
    panel,
    storage,
    refuseWrites: () => disk.refuse('rename'),
    async onDisk(convId) {
      const answer = await ask('conv:exists-sync', convId);
      return answer.ok ? answer.conversation : undefined;
    },
  };
}

const said = (content: string, more: Partial<ChatMessage> = {}): ChatMessage => ({ role: 'user', content, ...more });

type Cases = Record<string, (chat: Played) => Promise<void>>;

const ofEveryChat: Cases = {
  async 'a proof holds for what is stored, and for nothing else'({ host, panel }) {
    const task = said('Pinta', { _taskExecution: 't1', _taskPending: true });
    const reply = said('Hecho', { _qid: 'q1', appRk: 'k1' });
    host.history().push(task, reply);
    panel._turnTaskUsers = [task];
    expect(await host.saveProven({ line: 'k1', tasks: true, messages: [reply] })).toBe(true);
    expect(await host.saveProven({ line: 'k2' })).toBe(false);
    // The `_qid` q1 is found, but its JSON text differs, and an id alone proves nothing.
    expect(await host.saveProven({ messages: [{ ...reply, content: 'Otra' }] })).toBe(false);
    // The history and `_turnTaskUsers` hold the same object, so the task stops pending in both at
    // once.
    task._taskPending = false;
    expect(await host.saveProven({ tasks: true })).toBe(false);
  },
  async 'a recovery copy goes once a save has proved its message'({ host, panel, storage }) {
    host.history().push(said('Pinta'));
    await host.save();
    // Asked for after the first save, as an agent's chat has no name before it.
    const key = checkpointKey(host.keys().turn ?? '');
    const message = said('Cortado', { _qid: 'q1' });
    storage.setItem(key, JSON.stringify(message));
    panel._recoveredCheckpointId = 'q1';
    await host.save();
    // That save went through without q1 in the history, so the copy has to stay.
    expect(storage.getItem(key)).not.toBeNull();
    host.history().push(message);
    await host.save();
    expect([storage.getItem(key), panel._recoveredCheckpointId]).toEqual([null, null]);
  },
  async 'a turn that works waits for no tokens and shows a sign of life'({ host, panel }) {
    const waits = { _waitingTokens: true, _tokenResetAt: 5, _tokenMsgShown: true };
    Object.assign(panel, { ...waits, _lastActivity: 1 });
    host.setBusy(true);
    const ended = { _waitingTokens: false, _tokenResetAt: 0 };
    // `ended` is spread over `waits`: the wait goes from true to false and its time from 5 to 0,
    // while `_tokenMsgShown` stays true.
    expect(panel).toMatchObject({ ...waits, ...ended, busy: true });
    expect(panel._lastActivity).toBeGreaterThan(1);
  },
  async 'a message leaves the queue of a new chat for good, also when a stop marks it during the save'(chat) {
    const { host, panel, storage } = chat;
    const entry = { msg: said('Hola', { _qid: 'q1' }) as QueuedMessage };
    host.history().push(entry.msg);
    void host.save();
    panel.queue = [entry];
    host.saveQueue();
    const stored = () => storedQueue(storage, host.keys().queue ?? '');
    expect(stored()).toEqual([entry.msg]);
    const leaving = leaveQueue(host, entry);
    // Marks the message while `leaveQueue` is still under way, so its JSON text is no longer the
    // one that was queued. The entry must go all the same, and the second save must not bring it
    // back.
    entry.msg._taskStopped = true;
    void host.save();
    await leaving;
    expect([panel.queue, stored()]).toEqual([[], []]);
  },
};

const ofConversations: Cases = {
  async 'a new chat gets its name by its first save, and notes for the agent stay in memory'({ host, panel, onDisk }) {
    // An empty history is not stored and gets no name. The elements are evaluated in order, so the
    // key is read after the save has ended.
    expect([await host.save(), host.keys().turn]).toEqual([false, null]);
    host.history().push(said('Hola'), said('Nota', { _system: true }));
    expect(await host.saveProven({})).toBe(true);
    // `toMatchObject` compares the length of arrays, so one message on disk for two in the history
    // shows that the `_system` note was left out.
    expect(await onDisk(host.keys().turn ?? '')).toMatchObject({ id: panel.convId, messages: [said('Hola')] });
  },
  async 'a disk that refuses is told only by a proven save'({ host, refuseWrites }) {
    refuseWrites();
    host.history().push(said('Hola'));
    expect([await host.save(), await host.saveProven({})]).toEqual([true, false]);
  },
  async 'marks belong to the chat, whichever the panel shows'({ host, panel, onDisk }) {
    const next = { acts: ['Crea a.ts'], dirs: ['d1'] };
    host.history().push(said('Uno'));
    await host.save();
    host.setStopMark(true);
    host.setPendingContinuation(next);
    await host.saveProven({});
    const first = panel.convId ?? '';

    // The same panel now shows another chat. A host that remembered the first one would report its
    // marks here.
    Object.assign(panel, { convId: null, history: [said('Dos')] });
    await host.saveProven({});
    expect([host.history(), host.hasStopMark(), host.pendingContinuation()]).toEqual([[said('Dos')], false, null]);
    expect(await onDisk(first)).toMatchObject({ messages: [said('Uno')], userStopped: 1, pendingActs: next.acts });

    // Only the id goes back; the history is still that of the second chat, so just the marks are
    // compared.
    panel.convId = first;
    expect([host.hasStopMark(), host.pendingContinuation()]).toEqual([true, next]);
    host.setStopMark(false);
    host.setPendingContinuation(null);
    await host.saveProven({});
    // The key itself must be gone; a mark stored as false or 0 would fail.
    expect(Object.keys((await onDisk(first)) ?? {})).not.toContain('userStopped');
  },
  async 'a new chat takes its stop along in its first save'({ host, panel, onDisk }) {
    panel._userStopped = 1;
    host.history().push(said('Hola'));
    await host.saveProven({});
    expect([host.hasStopMark(), await onDisk(panel.convId ?? '')]).toMatchObject([true, { userStopped: 1 }]);
  },
  async 'the mark of a stop gets to the disk without the rest of its chat'({ host, panel, onDisk, refuseWrites }) {
    expect(await host.saveStopMark()).toBe(true);
    host.history().push(said('Hola'));
    await host.saveProven({});
    host.history().push(said('Aún no'));
    host.setStopMark(true);
    expect(await host.saveStopMark()).toBe(true);
    // The live history has two messages by now, but the disk must still have one, next to the new
    // mark.
    expect(await onDisk(panel.convId ?? '')).toMatchObject({ messages: [said('Hola')], userStopped: 1 });
    host.setStopMark(false);
    await host.saveStopMark();
    expect(Object.keys((await onDisk(panel.convId ?? '')) ?? {})).not.toContain('userStopped');
    refuseWrites();
    host.setStopMark(true);
    expect(await host.saveStopMark()).toBe(false);
  },
  async 'a panel that still reads its history owes the save'({ host, panel }) {
    host.history().push(said('Hola'));
    // A list that is still being read must not replace the stored one, so the save is refused and
    // noted in `_persistPending`.
    panel._hydrating = true;
    expect([await host.save(), panel._persistPending]).toEqual([false, true]);
  },
};

const PLAYERS: [where: string, open: () => Played, cases: Cases][] = [
  ['in the page', inPage, { ...ofEveryChat, ...ofConversations }],
  ['in memory', inMemory, { ...ofEveryChat, ...ofConversations }],
  ['in page storage', inStorage, ofEveryChat],
];

// Ten cases in the page, ten in memory and four in page storage make 24 tests. `open` runs inside
// each test, which renews the shared state that `inPage` sets up.
test.each(
  PLAYERS.flatMap(([where, open, cases]) =>
    Object.entries(cases).map(([name, play]) => [`${name} (${where})`, open, play] as const),
  ),
)('%s', (_name, open, play) => play(open()));

test('nothing of a chat waits, counts or speaks on in the next one of its panel', () => {
  const { panel } = inPage();
  const ended: string[] = [];
  const waits = ['_apiRetryTimer', '_corteTimer', '_planTimer'] as const;
  // Each field holds the function that ends its wait; here it notes the field's name, to tell
  // which were ended.
  for (const field of waits) panel[field] = () => void ended.push(field);
  const card = { id: 'x', model: 'gpt-5.4' };
  // With the card on the board, its model could still be found through `_turnTaskCards` if that
  // map outlived the chat.
  outside.board = { ...outside.board, cards: () => [card as never] };
  Object.assign(panel, {
    convId: 'a',
    history: [said('Pinta')],
    _turnTaskCards: new Map([['x', null]]),
    _turnGen: 4,
    _apiMsgShown: true,
    _autoTurnRun: true,
    _autoChain: 6,
    _ownerRules: ['Sin colores'],
    _contDirs: ['d1'],
    _stuckRestarts: 2,
    _cliIntento: { model: 'gpt-5.4', at: 1, enCurso: true },
  } satisfies Partial<LiveChat>);

  leaveChat(panel as ChatPanel);
  panel.history = [said('sigue')];
  expect(modeloDeTarjetasDelTurno(panel as ChatPanel)).toBeNull();
  expect(ended.toSorted()).toEqual(waits.toSorted());
  // Null, false, 0, an empty text and an empty list count as cleared. An empty `Map` would not, so
  // `_turnTaskCards` has to go altogether.
  const left = Object.entries(panel).filter(([, value]) => value && (!Array.isArray(value) || value.length > 0));
  // `_turnGen` goes on from 4 to 5 instead of starting over, so the old chat's number does not
  // come up again at once.
  expect(Object.fromEntries(left)).toEqual({
    history: [said('sigue')],
    sendBtn: expect.anything(),
    _loadGen: 1,
    _turnGen: 5,
  });
});
