import { expect, test } from 'vitest';
import type { KeyValueStorage } from '../../base/storage.ts';
import { createCatalog, defaultOf } from './catalog.ts';
import { loadModelChoice } from './choice.ts';
import { railOrderLoad, type SignIns } from './signed-in.ts';

type Stored = Record<string, string>;

/**
 * The choice writes into the `stored` object that the caller passes, and `sent` keeps the last id
 * given to each setter. With `broken`, each storage call and each model setter throws.
 */
function load(stored: Stored = {}, { parked = new Set<string>(), broken = false } = {}) {
  const refuse = () => {
    throw new Error('broken');
  };
  const working = {
    getItem: (key: string) => stored[key] ?? null,
    setItem: (key: string, value: string) => Object.assign(stored, { [key]: value }),
    removeItem: (key: string) => delete stored[key],
  };
  const storage = (broken
    ? { getItem: refuse, setItem: refuse, removeItem: refuse }
    : working) as unknown as KeyValueStorage;
  const sent: Stored = {};
  const send = (name: string) => (broken ? refuse : (id: string) => Object.assign(sent, { [name]: id }));
  const catalog = createCatalog();
  const choice = loadModelChoice(catalog, {
    storage,
    api: { setModel: send('main'), setCodexModel: send('codex'), setClaudeModel: send('claude'), setEffort() {} },
    isModelExhausted: (id) => parked.has(id),
    unparkModel: (id) => parked.delete(id),
  });
  return { catalog, choice, sent, storage, stored };
}

/**
 * A house that is not named is present but signed out. That differs from passing null, which makes
 * the repair skip sign-ins altogether. The OpenAI house goes by codex here.
 */
function signedIn(...houses: string[]): SignIns {
  const status = (house: string) => [house, { loggedIn: houses.includes(house) }];
  return Object.fromEntries(['claude', 'codex', 'grok'].map(status));
}

// With Opus 5 parked, the highest one left is 4.8, which still beats 4.7. In the stored houses the
// number 1 is dropped and "claude" counts, while text that does not parse counts as no pick at
// all.
test.each<[string, Stored, string[], string]>([
  ['an old Opus moves up', { selectedModel: 'claude-opus-4-7' }, [], 'claude-opus-5'],
  ['unless chosen', { selectedModel: 'claude-opus-4-7', userPickedHouses: '[1,"claude"]' }, [], 'claude-opus-4-7'],
  ['but not to a parked one', { selectedModel: 'claude-opus-4-7' }, ['claude-opus-5'], 'claude-opus-4-8'],
  ['and never down', { selectedModel: 'claude-opus-6' }, [], 'claude-opus-6'],
  ['another family stays', { selectedModel: 'claude-fable-5', userPickedHouses: '{' }, [], 'claude-fable-5'],
])('at load %s', (_, stored, parked, expected) => {
  const { choice } = load(stored, { parked: new Set(parked) });
  expect([choice.selectedModel, stored.selectedModel]).toEqual([expected, expected]);
});

test.each<[string | null, SignIns | null, string, string]>([
  [null, signedIn('claude', 'codex'), 'claude-opus-5', 'claude-opus-5'],
  ['claude-fable-5', signedIn('codex'), 'gpt-5.5', 'claude-fable-5'],
  ['gpt-5.4', signedIn('claude', 'grok'), 'grok:grok-4.5', 'gpt-5.4'],
  ['gpt-5.4', signedIn(), 'gpt-5.4', 'gpt-5.4'],
  ['gpt-5.4', null, 'gpt-5.4', 'gpt-5.4'],
  ['gpt-7', signedIn('claude', 'codex'), 'gpt-7', 'gpt-7'],
  ['kimi:k2', signedIn('claude'), 'claude-opus-5', 'claude-opus-5'],
  ['opencode:x', null, 'claude-opus-5', 'claude-opus-5'],
  ['gemini:pro', {}, 'claude-opus-5', 'gemini:pro'],
  ['gemini:pro', null, 'gemini:pro', 'gemini:pro'],
])('stored %s with %j runs on %s and leaves %s stored', (selectedModel, signIns, running, kept) => {
  // Grok leads the order of houses, so it stands in for gpt-5.4 even though Claude is signed in as
  // well.
  const { choice, sent, stored } = load({ railOrder: '["grok"]', ...(selectedModel && { selectedModel }) });
  choice.repairAndPublish(signIns);
  choice.repairAndPublish(signIns);
  expect([choice.selectedModel, sent.main, stored.selectedModel]).toEqual([running, running, kept]);
});

test('a stand-in follows the highest Opus without being stored, until the user picks a model', () => {
  const parked = new Set(['claude-fable-5']);
  const { catalog, choice, sent, stored } = load(
    { selectedModel: 'gpt-5.4', selectedClaudeModel: 'claude-opus-5' },
    { parked },
  );
  choice.repairAndPublish(signedIn('claude'));
  catalog.claude.models.push({ id: 'claude-opus-6', name: 'Opus 6' });
  choice.aplicaSeleccionModelos();
  expect(defaultOf(catalog.claude.models)?.id).toBe('claude-opus-6');
  expect(sent).toEqual({ main: 'claude-opus-6', claude: 'claude-opus-6', codex: 'gpt-5.5' });
  expect(stored).toEqual({ selectedModel: 'gpt-5.4', selectedClaudeModel: 'claude-opus-5' });

  choice.pickMainModel('claude-fable-5');
  expect(parked.size).toBe(0);
  expect(sent).toMatchObject({ main: 'claude-fable-5', claude: 'claude-fable-5' });
  expect(stored).toEqual({
    selectedModel: 'claude-fable-5',
    selectedClaudeModel: 'claude-fable-5',
    userPickedHouses: '["claude"]',
  });
});

test('the chosen model returns with its house, and with the end of the need for sign-ins', () => {
  const { catalog, choice, sent, stored } = load({ selectedModel: 'gpt-7' });
  choice.repairAndPublish(signedIn('claude'));
  expect([choice.selectedModel, choice.replacedModel]).toEqual(['claude-opus-5', 'gpt-7']);
  choice.repairAndPublish(signedIn('grok'));
  expect([choice.selectedModel, choice.replacedModel]).toEqual(['grok:grok-4.5', 'gpt-7']);
  // Emptying the list imitates a live list that came without gpt-7. The model has to be put back
  // before the repair looks it up, or the default Opus would take its place.
  catalog.openai.models = [];
  choice.endStandIn();
  choice.repairAndPublish(null);
  expect([choice.selectedModel, choice.replacedModel, sent.main, stored.selectedModel]).toEqual([
    'gpt-7',
    null,
    'gpt-7',
    'gpt-7',
  ]);
  choice.repairAndPublish(signedIn('claude'));
  choice.repairAndPublish(signedIn('claude', 'codex'));
  expect(choice.selectedModel).toBe('gpt-7');
});

test('a house keeps its own pick, and one that is not listed is skipped but not forgotten', () => {
  // Neither pick is in the curated lists. For OpenAI the default answers until gpt-6 is listed,
  // whereas the Claude pick is added to its list by the next repair.
  const { catalog, choice, stored } = load({ selectedCodexModel: 'gpt-6', selectedClaudeModel: 'claude-mythos-1' });
  choice.pickInHouse('grok:grok-4.1-fast');
  expect(choice.selectedModel).toBe('claude-opus-5');
  expect([choice.houseModel('grok'), choice.houseModel('openai')]).toEqual(['grok:grok-4.1-fast', 'gpt-5.5']);

  catalog.openai.models.push({ id: 'gpt-6', name: 'GPT-6' });
  choice.repairAndPublish(null);
  // The main model has to leave Claude first, because a house that owns the main model answers
  // with that and not with its pick.
  choice.pickMainModel('grok:grok-4.5');
  expect([choice.houseModel('openai'), choice.houseModel('claude')]).toEqual(['gpt-6', 'claude-mythos-1']);
  expect(stored.selectedGrokModel).toBe('grok:grok-4.5');
});

// Failures of storage and setters are swallowed one by one, so the state in memory moves on
// regardless.
test('the choice lives on in memory when storage and sends fail', () => {
  const { choice } = load({}, { broken: true });
  choice.pickMainModel('gpt-5.4');
  choice.repairAndPublish(signedIn('codex'));
  expect(choice.selectedModel).toBe('gpt-5.4');
});

test('retired ids and old effort levels leave the storage, also on cards and templates', () => {
  // Only model fields are emptied: the title that looks like a retired id stays, and null boards,
  // boards without cards and null cards are stepped over.
  const board = (model: string) => ({
    boards: [null, {}, { cards: { a: { model, title: 'opencode:a' }, b: { model: 'gpt-5.5' }, c: null } }],
    templates: [{ model }],
  });
  const old = { zuvModel: 'opencode:x', selectedGeminiModel: 'opencode:x', codexEffort: 'low' };
  const { stored } = load({ ...old, loopChatModel: 'gpt-5.5', kanban: JSON.stringify(board('opencode:x')) });
  // The default Opus is missing here because loading stores a main model only when it moves one
  // up.
  expect(stored).toEqual({ loopChatModel: 'gpt-5.5', kanban: JSON.stringify(board('')) });
  // Text that cannot be parsed stays exactly as it was.
  expect(load({ kanban: '{"opencode:' }).stored).toEqual({ kanban: '{"opencode:' });
});

test('the order of the houses names each once, whatever was stored', () => {
  // Repeated and unknown names drop out, then the houses not named follow in catalog order.
  const { catalog, storage } = load({ railOrder: '["grok","__proto__","grok","claude"]' });
  expect(railOrderLoad(catalog, storage)).toEqual(['grok', 'claude', 'openai', 'gemini']);
});
