import { expect, it } from 'vitest';
import { isNewModel, modeloDeSubagente, nombreConsulta } from './model-names.ts';

it.each<[string, unknown, string]>([
  ['Task', 'claude-opus-5-5', 'Opus 5.5'],
  ['agent', 'claude-sonnet-4-5-20250929', 'Sonnet 4.5'],
  ['Task', ' claude-fable-5[1m] ', 'Fable 5'],
  ['Task', 'Inherit', ''],
  ['Task', 5, ''],
  ['TaskOutput', 'opus', ''],
])('%s with the model %j names %j', (tool, model, expected) => {
  expect(modeloDeSubagente(tool, { model })).toBe(expected);
});

it.each([
  ['gpt', 'gpt-5.5-codex', 'GPT-5.5-Codex'],
  ['gpt', 'o3', 'GPT'],
  ['grok', 'grok:grok-4.7', 'Grok 4.7'],
  ['grok', '', 'Grok'],
  ['opus', '', 'Opus'],
  ['meta', 'meta:wonder', 'Muse wonder'],
  ['meta', '', 'Meta'],
  ['glm', 'glm-4.6-air', 'GLM-4.6-Air'],
  ['qwen', 'qwen3.8-max', 'Qwen3.8 Max'],
  ['qwen', 'max', 'Qwen'],
  ['kimi', 'k3', ''],
])('the consult of %s with %j is %j', (seat, model, expected) => {
  expect(nombreConsulta(seat, model, (id) => `Muse ${id}`)).toBe(expected);
});

it('adds no bare alias beside its full name', () => {
  const names = ['', 'Opus', 'Opus 5', 'Opus 5 Fast', 'Op', 'Sonnet'];
  expect(names.filter((name) => isNewModel(name, ['Opus 5 Fast']))).toEqual(['Opus 5', 'Op', 'Sonnet']);
});
