/*
 * Pins how an id becomes a house and a name, how a live list merges into the curated one, and how
 * a house sorts its models for display. Each case works on fresh copies, so models pushed into a
 * house never reach the next case.
 */
import { expect, test } from 'vitest';
import { CURATED, createCatalog, modelDisplayName, modelName, providerOf, unionModels } from './catalog.ts';
import { visibleModels } from './display-order.ts';

// Opus 4.8 is listed and keeps its curated name, while 4-5 is in no list and gets a name made from
// its id, hyphen turned to space. An id without text falls back to the default Opus.
test.each([
  ['claude-opus-4-8', 'claude', 'Opus 4.8', 'Claude Opus 4.8'],
  ['claude-opus-4-5', 'claude', 'Opus 4 5', 'Claude Opus 4 5'],
  ['CLAUDE-mythos-6', 'claude', 'Mythos 6', 'CLAUDE-mythos-6'],
  ['gpt-5.5', 'openai', 'GPT-5.5', 'OpenAI GPT-5.5'],
  ['gpt-6-mini', 'openai', 'GPT-6-mini', 'GPT-6-mini'],
  ['o3-pro', 'openai', 'O3-PRO', 'o3-pro'],
  ['chatgpt-4o', 'openai', 'chatgpt-4o', 'chatgpt-4o'],
  ['grok:grok-5.1-fast', 'grok', 'Grok 5.1 Fast', 'grok:grok-5.1-fast'],
  ['gemini:pro', 'gemini', 'gemini:pro', 'gemini:pro'],
  ['opencode:x', null, 'opencode:x', 'opencode:x'],
  ['kimi:k2', null, 'kimi:k2', 'kimi:k2'],
  ['__proto__', null, '__proto__', '__proto__'],
  ['', null, 'Opus 5', 'Claude'],
  [7 as never, null, 'Opus 5', 'Claude'],
])('%s is of %s and reads %s, or %s with its house', (id, ...expected) => {
  const catalog = createCatalog();
  expect([providerOf(id), modelName(catalog, id), modelDisplayName(catalog, id)]).toEqual(expected);
});

test('a live list renames and extends the curated one, and takes nothing from it', () => {
  const live = [{ id: 'gpt-6', default: true }, { id: 'gpt-5.4', name: 'Vivo' }, { id: 'gpt-5.5' }];
  // The curated default holds although the live list marks gpt-6.
  expect(unionModels(live, CURATED.openai)).toEqual([
    { id: 'gpt-5.5', name: 'GPT-5.5', default: true },
    { id: 'gpt-5.4', name: 'Vivo', default: false },
    { id: 'gpt-5.4-mini', name: 'GPT-5.4 Mini', default: false },
    { id: 'gpt-6', name: 'GPT-6', default: false },
  ]);
});

// Version 4.10 counts as 4.010 and beats 4.8 at 4.008; a name without digits counts as 0 and ends
// its family. Equal names get their id only within one family, so the mini called GPT-5.5 stays
// bare.
test.each([
  [
    'claude',
    { 'claude-x': 'Otro 9', 'claude-opus-4-10': 'Opus 4.10', 'claude-opus-next': 'Opus' },
    'Fable 5.1|Fable 5|Opus 5|Opus 4.10|Opus 4.8|Opus 4.7|Opus|Sonnet 4.6|Haiku 4.5|Otro 9',
  ],
  [
    'openai',
    { 'gpt-5.5-mini': 'GPT-5.5', 'gpt-6-spark': 'GPT-6 Spark', 'gpt-5.5-b': 'GPT-5.5' },
    'GPT-5.5|GPT-5.5 (gpt-5.5-b)|GPT-5.4|GPT-6 Spark|GPT-5.5|GPT-5.4 Mini',
  ],
  ['grok', {}, 'Grok 4.5|Grok 4.1 Fast|Grok Code Fast 1'],
] as const)('%s shows its models by family, newest first, and tells equal names apart', (id, more, shown) => {
  const house = createCatalog()[id];
  house.models.push(...Object.entries<string>(more).map(([id, name]) => ({ id, name })));
  const before = structuredClone(house);
  const names = visibleModels(house).map(({ name }) => name);
  expect(names.join('|')).toBe(shown);
  expect(house).toEqual(before);
});
