// The small jobs that a cheap model does beside the turns: which are on, and which model does them.
import type { SignIn } from '../../accounts/main/sign-in/index.ts';
import type { ModelId } from '../../accounts/records.ts';
import { isClaudeModel } from '../../agents/main/claude/cli-args.ts';
import type { ClaudeDriver } from '../../agents/main/claude/index.ts';
import type { Slots } from '../../agents/main/slots/index.ts';
import { recordOf, textOf } from '../../base/json.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { DEFAULT_SUBTASK_MODEL, type SubtaskAnswer } from '../records.ts';

const NO_ROOM = 'ahora mismo no cabe otro proceso';

export interface Subtasks {
  /** Whether a job is on. Until the page has said otherwise, only "compact" is. */
  subtaskOn(name: string): boolean;
  /** The model for these jobs, always one of Claude. */
  subtaskModel(): ModelId;
  /** Serves `subtask:config` and `subtask:estimate`. */
  register(): void;
}

export interface SubtasksPorts extends Pick<ClaudeDriver, 'runClaudeSubtask'> {
  signIn: Pick<SignIn, 'isLoggedIn'>;
  slots: Pick<Slots, 'hayHuecoCli'>;
}

export function createSubtasks({ registry }: MainContext, ports: SubtasksPorts): Subtasks {
  const SUBTASK_CFG = { model: DEFAULT_SUBTASK_MODEL, tasks: new Map([['compact', true]]) };

  function configure(config: unknown): void {
    const { model, tasks } = recordOf(config);
    SUBTASK_CFG.model = textOf(model) || SUBTASK_CFG.model;
    for (const [name, on] of Object.entries(recordOf(tasks))) SUBTASK_CFG.tasks.set(name, Boolean(on));
  }

  async function estimate(call: unknown): Promise<SubtaskAnswer> {
    if (!ports.signIn.isLoggedIn()) return { ok: false };
    if (!ports.slots.hayHuecoCli()) return { ok: false, error: NO_ROOM };
    const { prompt, model, timeoutMs } = recordOf(call);
    return ports.runClaudeSubtask(textOf(prompt), textOf(model), Number(timeoutMs) || undefined);
  }

  return {
    subtaskOn: (name) => SUBTASK_CFG.tasks.get(name) ?? false,
    subtaskModel: () => (isClaudeModel(SUBTASK_CFG.model) ? SUBTASK_CFG.model : DEFAULT_SUBTASK_MODEL),
    register() {
      registry.on('subtask:config', configure);
      registry.handle('subtask:estimate', estimate);
    },
  };
}
