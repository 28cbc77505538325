import { providerForModel } from '../../../accounts/providers.ts';
import type { ModelId } from '../../../accounts/records.ts';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import { textOf } from '../../../base/json.ts';
import { writeStored } from '../../../base/storage.ts';
import { readSubtaskConfig, type SubtaskId } from '../../subtasks.ts';
import { outside } from '../outside.ts';

const FIRST_PUSH_MS = 800;
/** The main process keeps the limit itself; this is the time for its answer to arrive. */
const ANSWER_MARGIN_MS = 300;

let SUBTASK_MODEL: ModelId = '';
let SUBTASK_TASKS: Record<string, boolean> = {};

export function loadSubtaskConfig(): void {
  ({ model: SUBTASK_MODEL, tasks: SUBTASK_TASKS } = readSubtaskConfig(outside.storage));
  outside.clock.after(FIRST_PUSH_MS, pushSubtaskConfig);
}

/** A model's id, or "system" for none. */
export const subtaskModel = () => SUBTASK_MODEL;

export const isSubtaskOn = (id: SubtaskId) => SUBTASK_TASKS[id] === true;

export function pushSubtaskConfig(): void {
  attempt(() => outside.api.subtaskConfig({ model: SUBTASK_MODEL, tasks: SUBTASK_TASKS }));
}

export function chooseSubtaskModel(model: ModelId): void {
  SUBTASK_MODEL = model;
  writeStored(outside.storage, 'subtaskModel', model);
  pushSubtaskConfig();
}

function saveSubtaskTasks(): void {
  writeStored(outside.storage, 'subtaskTasks', JSON.stringify(SUBTASK_TASKS));
  pushSubtaskConfig();
}

export function switchSubtasks(ids: SubtaskId[], on: boolean): void {
  for (const id of ids) SUBTASK_TASKS[id] = on;
  saveSubtaskTasks();
}

/** The model's answer, or null for "no verdict". Never rejects. */
export async function runSubtask(id: SubtaskId, prompt: string, timeoutMs = 2500): Promise<string | null> {
  if (!isSubtaskOn(id) || providerForModel(SUBTASK_MODEL) !== 'claude') return null;
  const asked = attemptAsync(() => outside.api.subtaskEstimate(prompt, SUBTASK_MODEL, timeoutMs));
  const answer = await within(outside.clock, timeoutMs + ANSWER_MARGIN_MS, asked, undefined);
  return (answer?.ok && textOf(answer.text).trim()) || null;
}
