// Which background work of a Claude CLI is still alive, by the CLI's own account of it.
import { dirname, join } from 'node:path';
import { codeOf } from '../../../base/answer.ts';
import { type Fields, recordOf, recordsOf, textOf } from '../../../base/json.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { shownCommand } from '../../masking.ts';
import type { SaysInterim } from './interim.ts';
import { isService } from './services.ts';

interface Task {
  description: string;
  type: string;
}

export interface Tracker {
  /** Takes every event of the CLI, before anything else reads it. */
  note(event: Fields): void;
  /** Whether this result is only a word in between: the real answer follows when the work has ended. */
  resultado(text: string): boolean;
  /** The verdict on the latest result. */
  interino(): boolean;
  /** Whether anything has moved since the last call. Undefined where that cannot be seen. */
  avanza(): boolean | undefined;
  vivos(): number;
  descr(): string;
}

const AGENTS = new Set(['local_agent', 'local_workflow', 'remote_agent', 'in_process_teammate']);
const TERMINAL = new Set(['completed', 'failed', 'stopped', 'killed', 'error', 'cancelled', 'canceled']);
/** Whether this notification is a task's last one. */
export const hasEnded = ({ status }: Fields): boolean => !status || TERMINAL.has(textOf(status).toLowerCase());

const SHOWN_TASKS = 3;
const SHOWN_LENGTH = 120;

export function rastreador(
  fs: FileSystem,
  largo: () => SaysInterim | undefined,
  hideCredentials: (text: string) => string,
): Tracker {
  const tasks = new Map<string, Task>();
  let interim = false;
  /** Where the CLI writes what its tasks print: told at its start, with a command's result, or at a task's end. */
  let folder = '';
  let worked = 0;
  let seen = { worked: -1, signature: '' };

  function add({ task_id, description, task_type }: Fields, otherwise = ''): void {
    if (textOf(task_id))
      tasks.set(textOf(task_id), { description: textOf(description) || otherwise, type: textOf(task_type) });
  }

  function follow(event: Fields): void {
    const { subtype, scratchpad_path, output_file } = event;
    if (subtype === 'init' && textOf(scratchpad_path)) folder = join(dirname(textOf(scratchpad_path)), 'tasks');
    if (textOf(output_file)) folder = dirname(textOf(output_file));
    if (subtype === 'background_tasks_changed' && Array.isArray(event.tasks)) {
      tasks.clear();
      for (const task of recordsOf(event.tasks)) if (task.ambient !== true) add(task, textOf(task.task_type));
    } else if (subtype === 'task_started' && event.is_backgrounded === true && event.ambient !== true) {
      if (!tasks.has(textOf(event.task_id))) add(event);
    } else if (subtype === 'task_notification' && hasEnded(event)) {
      tasks.delete(textOf(event.task_id));
    }
  }

  const isWork = ({ type, subtype }: Fields) =>
    type !== 'system' || textOf(subtype).startsWith('task_') || subtype === 'background_tasks_changed';

  /** What changes with any file of the folder. Undefined when that cannot be read. */
  function signature(): string | undefined {
    const lines: string[] = [];
    try {
      for (const name of fs.readdirSync(folder).sort()) {
        try {
          const { size, mtimeMs } = fs.statSync(join(folder, name));
          lines.push(`${name}:${size}:${mtimeMs}`);
        } catch (failure) {
          if (codeOf(failure) !== 'ENOENT') throw failure;
        }
      }
    } catch {
      return undefined;
    }
    return lines.join('\n');
  }

  return {
    note(event) {
      if (isWork(event)) worked++;
      const { backgroundOutputPath } = recordOf(event.tool_use_result);
      if (textOf(backgroundOutputPath)) folder = dirname(textOf(backgroundOutputPath));
      if (event.type === 'system') follow(event);
    },
    resultado(text) {
      const live = [...tasks.values()];
      const isAwaited = ({ type, description }: Task) => AGENTS.has(type) || !isService(description);
      interim = live.length > 0 && (live.some(isAwaited) || Boolean(largo()?.(text)));
      return interim;
    },
    interino: () => interim,
    avanza() {
      const now = { worked, signature: folder ? signature() : undefined };
      const before = seen;
      seen = { worked, signature: now.signature ?? before.signature };
      if (worked !== before.worked) return true;
      return now.signature === undefined ? undefined : now.signature !== before.signature;
    },
    vivos: () => tasks.size,
    descr() {
      const told = [...tasks.values()].flatMap(({ description }) => description || []).slice(0, SHOWN_TASKS);
      return shownCommand(hideCredentials(told.join(' · ')), SHOWN_LENGTH) || String(tasks.size);
    },
  };
}
