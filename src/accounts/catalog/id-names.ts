// Names for a model that no list holds, made from its id alone.
import type { ModelId } from '../records.ts';

const asWords = (text: string) => text.replaceAll('-', ' ').replace(/(?<![^ ])[a-z]/g, (first) => first.toUpperCase());

export function deriveModelName(id: ModelId): string {
  const [prefix] = /^(?:claude-|grok:)/i.exec(id) ?? [];
  if (prefix) return asWords(id.slice(prefix.length));
  return /^o\d/i.test(id) ? id.toUpperCase() : id.replace(/^gpt-/i, 'GPT-');
}

export function deriveDisplayName(id: ModelId): string {
  if (!id) return 'Claude';
  return id.startsWith('claude') ? `Claude ${asWords(id.replace(/^claude-/, ''))}` : id.replace(/^gpt-/, 'GPT-');
}
