// The display names under which the models that took part in a turn are listed.
import { recordOf } from '../base/json.ts';

/** The display name of one of Meta's models. */
export type MuseNames = (model: string) => string;

const SUBAGENT_TOOL = /^(?:task|agent)$/i;
const INHERITED_MODEL = /^(?:inherit|default|ask)$/i;

const upperCase = (text: string) => text.toUpperCase();

/** A model's short name: "claude-sonnet-4-5-20250929" is "Sonnet 4.5". */
export function nombreClaudeCorto(model: string): string {
  return model
    .replace(/\[[^[\]]*\]$/, '')
    .replace(/^claude-/, '')
    .replace(/-\d{8}$/, '')
    .replace(/-(\d+)-(\d+)$/, ' $1.$2')
    .replaceAll('-', ' ')
    .replace(/\b[a-z]/g, upperCase);
}

/** The model of a sub-agent. Empty unless the tool call starts one with a model of its own. */
export function modeloDeSubagente(tool: string, input: unknown): string {
  const { model } = recordOf(input);
  if (typeof model !== 'string' || !SUBAGENT_TOOL.test(tool)) return '';
  return INHERITED_MODEL.test(model.trim()) ? '' : nombreClaudeCorto(model.trim());
}

/** The name of a consulted model. Empty for a seat that does not exist. */
export function nombreConsulta(seat: string, modelId: string, museNombre: MuseNames): string {
  const model = modelId.replace(/^[a-z]+:/i, '').trim();
  switch (seat) {
    case 'gpt':
      return /^gpt-/i.test(model) ? `GPT-${model.slice(4).replace(/-[a-z]/g, upperCase)}` : 'GPT';
    case 'grok':
      return `Grok ${model.replace(/^grok-/, '')}`.trim();
    case 'opus':
    case 'fable':
    case 'sonnet':
      return nombreClaudeCorto(model || seat);
    case 'meta':
      return model ? museNombre(model) : 'Meta';
    case 'glm':
      return /^glm-/i.test(model) ? `GLM${model.slice(3).replace(/-[a-z]/g, upperCase)}` : 'GLM';
    case 'qwen':
      if (!/^qwen/i.test(model)) return 'Qwen';
      return `Qwen${model.slice(4).replace(/-([a-z])/g, (_, letter: string) => ` ${upperCase(letter)}`)}`;
    default:
      return '';
  }
}

/** Whether the name adds something to the list. A bare "Opus" does not where "Opus 5.5" stands. */
export function isNewModel(name: string, listed: readonly string[]): boolean {
  if (!name || listed.includes(name)) return false;
  return /\d/.test(name) || !listed.some((other) => other.startsWith(`${name} `));
}
