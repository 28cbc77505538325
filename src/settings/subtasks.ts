// The small background jobs that a cheap model does: which there are, and what the user chose.
import { parseJson, recordOf } from '../base/json.ts';
import { type KeyValueStorage, readStored } from '../base/storage.ts';
import { DEFAULT_SUBTASK_MODEL, type SubtaskConfig } from '../turns/records.ts';

export const SUBTASK_DEFS = [
  {
    id: 'compact',
    title: 'Compact long chat history',
    description: 'Fold older turns into a rolling summary so the main model resends far fewer tokens. Net token SAVER.',
  },
  {
    id: 'nncheck',
    title: 'Non-negotiable fuzzy compliance check',
    description:
      'Measurable rules are checked free on every reply; the model only judges fuzzy/semantic ones. Default off.',
  },
  {
    id: 'critic',
    title: 'Assumption & hallucination critic',
    description:
      'A cheap model reviews each reply for risky unstated assumptions or likely-hallucinated / unverified claims (grounded on your task + the verified app actions) and flags them. Default off.',
  },
] as const;

export type SubtaskId = (typeof SUBTASK_DEFS)[number]['id'];

const SUBTASK_DEFAULT: Record<SubtaskId, boolean> = { compact: true, nncheck: false, critic: false };

/** Reads what the user chose. Entries of jobs that this version does not know stay as they are. */
export function readSubtaskConfig(storage: KeyValueStorage): Required<SubtaskConfig> {
  const tasks = recordOf(parseJson(readStored(storage, 'subtaskTasks')));
  for (const { id } of SUBTASK_DEFS) if (typeof tasks[id] !== 'boolean') tasks[id] = SUBTASK_DEFAULT[id];
  return {
    model: readStored(storage, 'subtaskModel') || DEFAULT_SUBTASK_MODEL,
    tasks: tasks as Record<string, boolean>,
  };
}
