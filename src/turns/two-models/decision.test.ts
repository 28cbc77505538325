import { describe, expect, it } from 'vitest';
import { wantsBoth, wantsDebate } from './decision.ts';

const CLAUDE = 'claude-opus-5';
const GPT = 'gpt-5.5';

describe('whether a message wants both houses', () => {
  it.each<[string, boolean, string?]>([
    // Several models.
    ['usa los dos modelos para revisar esto', true],
    ['Use BOTH models', true],
    ['run the models against each other', true],
    ['hazlo con varias habilidades', true],
    ['Ask a council', true],
    ['pon un consejo de modelos', true],
    ['both models are wrong', false],
    ['use both. The models are ready', false],
    ['usa los modelos de las dos tablas', false],
    ['use both_models', false],
    ['no uses los dos modelos', false],
    ['Don’t use both models', false],
    ['hazlo con calma, sin usar ambos modelos', false],
    // The other house.
    ['ask ChatGPT', true],
    ['Pregúntale a GPT qué opina', true],
    ['I like OpenAI. Consult them', true],
    ['run the ChatGPT export', false],
    ['use gpt-5-notes.md', false],
    ['use gpt4all', false],
    ['use codex', false],
    ['Claude is slow. Ask ChatGPT', false],
    ['ask ChatGPT', false, GPT],
    ['consulta a Opus', true, GPT],
    ['consulta a Opus', true, 'grok:grok-4'],
    ['consulta a Opus', false],
    ['use a fable', false, GPT],
    ['Codex wrote it. Ask Claude', false, GPT],
    // Both in one ordered sentence.
    ['usa claude y chatgpt para encontrar el fallo', true],
    ['revísalo con Fable y Codex', true],
    ['not just Claude, also ask ChatGPT', true],
    ['Claude and ChatGPT differ. Run the tests', false],
    ['using claude and codex', false],
    ['use claude\nand codex', false],
    ['use the codex-review skill', false],
    ['Claude, run the codex review', false],
    ['claude, ejecuta la habilidad de codex', false],
    ['run claude-review with codex', false],
    // The GPT side refused.
    ['no uses codex, usa claude', false],
    ['usa ambos modelos sin claude ni chatgpt', false],
    ['use both models but never claude or chatgpt', false],
    ['usa dos modelos, evítame ChatGPT', false],
    ['use claude, don’t ask chatgpt', false],
    ['avoid claude and ask chatgpt', true],
    ['avoid opus and use sonnet and chatgpt', true],
    ['avoid claude and ask nobody but not chatgpt', false],
    ['no rush — use claude and chatgpt', true],
    ["don't hesitate to use claude and chatgpt", true],
    ['no dudes en preguntar con claude y chatgpt', true],
    ['usa claude sí, chatgpt no', false],
    ['use claude and chatgpt? No, Claude only', false],
    ['use ChatGPT. no need to hurry', true],
    ['use ChatGPT\nno need to hurry', true],
    // Houses that work alone.
    ['use both models', false, 'kimi:k2'],
    ['use both models', false, 'meta:muse'],
  ])('%j: %s', (message, wanted, model = CLAUDE) => {
    expect(wantsBoth(message, model)).toBe(wanted);
  });

  it('takes a turn without a model for one on Claude', () => {
    expect([wantsBoth('ask ChatGPT', undefined), wantsBoth('ask Claude', undefined)]).toEqual([true, false]);
  });

  it.each(['both ', 'model ', 'gpt ', 'gpt,', 'not claude ask gpt ', ' ', '?'])(
    'copes with a million of %j',
    (unit) => {
      expect(wantsBoth(`gpt${unit.repeat(1e6 / unit.length)}. Use both models`, CLAUDE)).toBe(true);
    },
  );
});

it.each([
  ['let them ARGUE', true],
  ['pit them against each other', true],
  ['discutid esto', true],
  ['usa claude y chatgpt para encontrar el fallo', true],
  ['they argued about the challenges', false],
  ['usa los dos modelos para revisar esto', false],
])('whether %j wants a debate: %s', (message, wanted) => {
  expect(wantsDebate(message)).toBe(wanted);
});
