// "opencode:" ids belong to no house any more.
import { parseJson, recordOf, recordsOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';

const PREFIX = 'opencode:';

const MODEL_KEYS = [
  'selectedModel',
  'selectedCodexModel',
  'selectedClaudeModel',
  'selectedGeminiModel',
  'selectedGrokModel',
  'zuvModel',
  'loopChatModel',
];

const isRetired = (id: unknown) => typeof id === 'string' && id.startsWith(PREFIX);

/**
 * Ids that are not strings, null among them, come back as they are.
 */
export const _sinOpenCode = <Id>(id: Id): Id | null => (isRetired(id) ? null : id);

/**
 * Stored model keys are set to null, but a card or a template gets an empty string as its model.
 */
export function migraModelosOpenCode(storage: KeyValueStorage): void {
  for (const key of MODEL_KEYS) if (isRetired(readStored(storage, key))) writeStored(storage, key, null);

  const cache = readStored(storage, 'kanban');
  // This runs before the first paint, and a board can be megabytes long.
  if (!cache?.includes(PREFIX)) return;
  const board = recordOf(parseJson(cache));
  const cards = recordsOf(board.boards).flatMap(({ cards }) => recordsOf(Object.values(cards ?? {})));
  const retired = [...cards, ...recordsOf(board.templates)].filter(({ model }) => isRetired(model));
  for (const holder of retired) holder.model = '';
  // The prefix can also stand in a card's own text, so passing the check above proves nothing yet.
  // Without a retired model the stored board stays untouched.
  if (retired.length > 0) writeStored(storage, 'kanban', JSON.stringify(board));
}
