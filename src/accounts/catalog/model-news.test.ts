/*
 * Checks the sentence that tells the user why the main model differs from the stored one, and how
 * long that news lasts. Each case fills the storage, loads the news from it and then passes in the
 * current choice.
 */
import { expect, test } from 'vitest';
import { memoryStorage } from '../../../test/runner.ts';
import type { ModelId } from '../records.ts';
import { createCatalog } from './catalog.ts';
import { loadModelNews } from './model-news.ts';

// The columns are the stored model, the running one, the one it stands in for, and the text.
// Nothing stored, or the same model, gives no text.
test.each<[ModelId | null, ModelId, ModelId | null, string]>([
  [null, 'claude-opus-5', null, ''],
  ['claude-opus-5', 'claude-opus-5', null, ''],
  ['claude-opus-4-8', 'claude-opus-5', null, 'El modelo principal pasa de Opus 4.8 a Opus 5.'],
  ['kimi:k2', 'claude-opus-5', null, 'El modelo principal pasa de kimi:k2 a Opus 5.'],
  [
    'gpt-5.4',
    'claude-opus-5',
    'gpt-5.4',
    'ChatGPT no tiene sesión: el modelo principal es ahora Opus 5, y volverá a ser GPT-5.4 cuando la tenga.',
  ],
  [
    'claude-opus-5',
    'gpt-5.4',
    null,
    'ChatGPT vuelve a estar disponible: el modelo principal pasa de Opus 5 a GPT-5.4.',
  ],
])('from %s to %s in place of %s: %s', (stored, selectedModel, replacedModel, text) => {
  const storage = memoryStorage();
  if (stored) storage.setItem('selectedModel', stored);
  const news = loadModelNews(createCatalog(), storage);
  news.follow({ selectedModel, replacedModel });
  expect(news.text).toBe(text);
});

test('what nobody has read yet is told by the next page, and what was read or chosen is not', () => {
  const storage = memoryStorage();
  storage.setItem('selectedModel', 'claude-opus-4-8');
  // Each call plays a newly opened page: the storage is shared, the rest starts afresh.
  const open = () => loadModelNews(createCatalog(), storage);
  const choice = { selectedModel: 'claude-opus-5', replacedModel: null };
  open().follow(choice);
  const next = open();
  next.follow(choice);
  expect(next.text).toBe('El modelo principal pasa de Opus 4.8 a Opus 5.');
  // Settling clears the text at once and makes gpt-5.5 the known model, so the next page has
  // nothing to tell.
  next.settle('gpt-5.5');
  const last = open();
  last.follow({ selectedModel: 'gpt-5.5', replacedModel: null });
  expect([next.text, last.text]).toEqual(['', '']);
});
