import { expect, test } from 'vitest';
import { type ChatScene, chatPages } from '../../../../test/chat-page.ts';
import type { ChatMessage } from '../../records.ts';
import type { ChatPanel } from '../panels/panel.ts';

const open = chatPages();

const user = (content: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  role: 'user',
  content,
  ...fields,
});
const reply: ChatMessage = { role: 'assistant', content: 'Hecho.' };
const task = (...cards: string[]) => user('Tarea', { _ownedCardIds: cards });

/** A board with cards, a runner that only takes notes, and a way to make a panel whose turn holds some of the cards. */
async function openDesk(scene: ChatScene = {}) {
  const opened = await open({ panels: 0, chats: [{ id: 'c1' }], ...scene });
  const desk = await opened.inside.evaluateHandle(({ app: { neighbours }, context, conversations }) => {
    const models = { x: 'gpt-5.4', x2: 'gpt-5.4', y: 'gpt-5.5', plain: '', retired: 'opencode:z' };
    const log: unknown[] = [];
    neighbours.board.cards = () => Object.entries(models).map(([id, model]) => ({ id, model }) as never);
    neighbours.tasks.taskCardIds = (messages) => messages.flatMap(({ _ownedCardIds }) => _ownedCardIds ?? []);
    neighbours.turns.isUserStopped = ({ _userStopped }) => _userStopped === 1;
    neighbours.turns.start = (panel, { automatic }) => log.push(`start ${panel.model} ${automatic}`);
    neighbours.turns.continueAfterError = (panel) => log.push(`continue ${panel.model}`);
    const panelWith = (fields: Partial<ChatPanel>, cards: string[] = []): ChatPanel =>
      Object.assign(conversations.createPanel(), fields, { _turnTaskCards: new Map(cards.map((id) => [id, null])) });
    /** Adds the manager's chat as the manager does: a history of its own, and its model in page storage. */
    const addManager = (panel: ChatPanel, history: ChatMessage[] = []) =>
      conversations.addChat({
        ...conversations.hostOf(panel),
        panel,
        isLive: true,
        history: () => history,
        saveModel: () => context.storage.setItem('zuvModel', panel.model ?? ''),
      });
    return { ...conversations, neighbours, storage: context.storage, log, panelWith, addManager };
  });
  return { ...opened, desk };
}

test('which card lends its model to a turn', async () => {
  const cases: [string, Partial<ChatPanel>, string[], string | null][] = [
    ['the first own card', { history: [task('gone', 'y', 'x')] }, ['x', 'y'], 'gpt-5.5'],
    ['also when it has none', { history: [task('plain', 'x')] }, ['plain', 'x'], null],
    ['or a retired one', { history: [task('retired')] }, ['retired'], null],
    ["never another card's", { history: [user('sigue', { _ownedCardIds: ['y'] })] }, ['x'], null],
    ['a nudge', { history: [task('x'), user('', { _hidden: true, _paraTarjetas: ['y'] })] }, ['x', 'y'], 'gpt-5.5'],
    ['past a bare note', { history: [task('x'), user('', { _hidden: true })] }, ['x', 'y'], 'gpt-5.4'],
    ['going on', { history: [user(' Sigue, CONTINÚA!')] }, ['x', 'x2'], 'gpt-5.4'],
    ['an answer', { history: [user('La azul', { _respondeA: [1] })] }, ['x'], 'gpt-5.4'],
    ['cards that disagree', { history: [user('sigue')] }, ['x', 'y'], null],
    ['a new order', { history: [user(`${'dale ,'.repeat(20_000)} otra cosa`)] }, ['x'], null],
    ['an own model wins', { history: [task('x')], model: 'o3' }, ['x'], 'o3'],
    ["so does the application's, once chosen", { history: [task('x')], convId: 'c1' }, ['x'], null],
    ['also before the first save', { history: [task('x')], _modeloAppPendiente: true }, ['x'], null],
  ];
  const { desk } = await openDesk({ stored: { agentesModeloApp: '["c1"]' } });
  const seen = await desk.evaluate(
    ({ panelWith, aplicaModeloDeTarjeta }, cases) => {
      return cases.map(([name, fields, cards]) => {
        const panel = panelWith(fields, cards);
        aplicaModeloDeTarjeta(panel);
        return [name, panel.model];
      });
    },
    cases as [string, object, string[], unknown][],
  );
  expect(seen).toEqual(cases.map(([name, , , model]) => [name, model]));
});

test('a borrowed model is never the own one, outlasts a wait, and goes back at rest', async () => {
  const { desk } = await openDesk();
  const states = [
    { history: [task('x'), reply], busy: true },
    { history: [task('x'), reply], _waitingTokens: true },
    { history: [task('x')] },
    { history: [task('x')], _waitingTokens: true, _userStopped: 1 },
    { history: [task('x'), reply] },
  ];
  const seen = await desk.evaluate(({ panelWith, aplicaModeloDeTarjeta, sueltaModeloDeTarjeta, ownModel }, states) => {
    return states.map((state) => {
      const panel = panelWith(state, ['x']);
      aplicaModeloDeTarjeta(panel);
      aplicaModeloDeTarjeta(panel);
      return [
        ownModel(panel),
        sueltaModeloDeTarjeta(panel),
        panel.model,
        !!panel.el.querySelector('.model-pill.hidden'),
      ];
    });
  }, states as object[]);
  const [kept, returned] = [
    [null, false, 'gpt-5.4', false],
    [null, true, null, true],
  ];
  expect(seen).toEqual([kept, kept, kept, returned, returned]);
});

test('the next turn gives a borrowed model back when it is a new order, or the model was refused', async () => {
  const { desk } = await openDesk();
  const seen = await desk.evaluate(
    ({ panelWith, aplicaModeloDeTarjeta }, { first, order }) =>
      [{}, { history: [first, order] }, { _modelosVetados: new Set(['gpt-5.4']) }].map((change) => {
        const panel = panelWith({ history: [first] }, ['x']);
        aplicaModeloDeTarjeta(panel);
        aplicaModeloDeTarjeta(Object.assign(panel, change));
        return panel.model;
      }),
    { first: task('x'), order: user('Otra cosa') },
  );
  expect(seen).toEqual(['gpt-5.4', null, null]);
});

test('only a real change on a resting panel resumes its work', async () => {
  const waiting = { history: [user('Hola')], _waitingTokens: true };
  const failed = { history: [user('Hola'), reply] };
  const cases: [object, string, number | 'unsafe' | undefined, string][] = [
    [waiting, 'o3', undefined, 'start o3 true'],
    [waiting, 'claude-opus-5', undefined, 'still waiting'],
    [{ ...waiting, _finalizing: true }, 'o3', undefined, 'still waiting'],
    [{ ...waiting, _cargandoConv: 'c1', _cargandoGen: 1, _loadGen: 1 }, 'o3', undefined, 'still waiting'],
    [{ ...failed, busy: true }, 'o3', 0, 'Se aplicará en el siguiente turno (el actual mantiene su modelo)'],
    [failed, 'o3', 0, 'continue o3'],
    [failed, 'o3', 'unsafe', 'El intento anterior ya ejecutó acciones reales — reenvía tu mensaje para continuar'],
    [failed, 'o3', undefined, ''],
  ];
  const { desk } = await openDesk();
  const seen = await desk.evaluate(({ panelWith, setPanelModel, neighbours, log }, cases) => {
    const toast = document.getElementById('toast') as HTMLElement;
    return cases.map(([fields, model, resumable]) => {
      const panel = panelWith(structuredClone(fields));
      neighbours.turns.resumableAfterError = () => resumable;
      toast.textContent = '';
      setPanelModel(panel, model);
      return [...log.splice(0), toast.textContent, panel._waitingTokens ? 'still waiting' : ''].join('');
    });
  }, cases);
  expect(seen).toEqual(cases.map((row) => row[3]));
});

test("a choice is stored with its chat and refuses the card's model; the manager's is stored apart", async () => {
  const { api, desk } = await openDesk();
  const seen = await desk.evaluate(
    (desk, history) => {
      const panel = desk.panelWith({ convId: 'c1', history }, ['x']);
      desk.aplicaModeloDeTarjeta(panel);
      desk.setPanelModel(panel, 'o3');
      const manager = desk.panelWith({});
      desk.addManager(manager, history.slice(0, 1));
      desk.setPanelModel(manager, 'gpt-5.5');
      return [desk.ownModel(panel), [...(panel._modelosVetados ?? [])], desk.storage.getItem('zuvModel'), desk.log];
    },
    [task('x'), reply],
  );
  expect(seen).toEqual(['o3', ['gpt-5.4'], 'gpt-5.5', ['start gpt-5.5 true']]);
  await expect.poll(() => api.calls('convUpsert')).toMatchObject([[{ id: 'c1', model: 'o3' }]]);
});

test("the choice of the application's model waits for an id, and only a whole index prunes the list", async () => {
  const { desk } = await openDesk({ stored: { agentesModeloApp: '["gone","c1"]' } });
  const seen = await desk.evaluate(({ panelWith, setPanelModel, apuntaModelosDelPanel, chatState, storage }) => {
    const panel = panelWith({});
    const after = (step: () => void) => {
      step();
      return storage.getItem('agentesModeloApp');
    };
    return [
      after(() => setPanelModel(panel, null)),
      after(() => {
        chatState._convStorePartial = true;
        apuntaModelosDelPanel(Object.assign(panel, { convId: 'new' }));
      }),
      after(() => {
        chatState._convStorePartial = false;
        setPanelModel(panel, 'o3');
      }),
    ];
  });
  expect(seen).toEqual(['["gone","c1"]', '["gone","c1","new"]', '["c1"]']);
});

test('the one-time reset skips a partial index, and is done only once its save succeeded', async () => {
  const { api, desk } = await openDesk();
  const run = (partial = false) =>
    desk.evaluate(async ({ chatState, restableceModelosDeAgentes }, partial) => {
      const [chat] = chatState.conversations;
      Object.assign(chat ?? {}, { model: 'o3' });
      chatState._convStorePartial = partial;
      await restableceModelosDeAgentes();
      return chat?.model;
    }, partial);
  expect(await run(true)).toBe('o3');
  await api.always('convSaveMeta', { ok: false, error: 'disk' });
  expect(await run()).toBeUndefined();
  await api.always('convSaveMeta', { ok: true });
  expect([await run(), await run()]).toEqual([undefined, 'o3']);
});

test('with no model to clear the one-time reset saves nothing, and spares what is chosen afterwards', async () => {
  const { api, desk } = await openDesk();
  await api.always('convSaveMeta', { ok: false, error: 'disk' });
  const model = await desk.evaluate(async ({ chatState, restableceModelosDeAgentes }) => {
    await restableceModelosDeAgentes();
    const chat = Object.assign(chatState.conversations[0] ?? {}, { model: 'o3' });
    await restableceModelosDeAgentes();
    return chat.model;
  });
  expect([model, await api.calls('convSaveMeta')]).toEqual(['o3', []]);
});

test("the user's reset clears every own model, also the manager's, and leaves a running card its own", async () => {
  const stored = { zuvModel: 'o3', agentesModeloApp: '["c1"]' };
  const { api, desk, page } = await openDesk({ chats: [{ id: 'c1', model: 'o3' }], stored });
  const seen = await desk.evaluate(({ panelWith, resetAgentModels, ownModel, storage }) => {
    const borrowing = { model: 'gpt-5.4', _modeloDeTarjeta: 'gpt-5.4', _modeloPropio: 'o3' };
    const panels = [{ model: 'o3' }, borrowing, {}].map((fields) => panelWith(fields));
    resetAgentModels();
    const keys = ['zuvModel', 'agentesModeloApp'].map((key) => storage.getItem(key));
    return { running: panels.map(({ model }) => model), left: [...panels.map(ownModel), ...keys].filter(Boolean) };
  });
  expect(seen).toEqual({ running: [null, 'gpt-5.4', null], left: [] });
  expect(await page.textContent('#toast')).toBe('Redezod restablecidos (4)');
  expect(JSON.stringify(await api.calls('convSaveMeta'))).toMatch(/^(?!.*o3).*"c1"/);
});
