// What the earlier turns for the running turn's tasks have left.
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { TaskKey } from '../../../conversations/task-fields.ts';
import { drives, isNamed } from '../../../outcome/tasks/kinds.ts';

/** What the turn that began with this message works on; nothing for one that began none. */
function worksOn({ _worksOn, _taskExecution, _duenos = [], _respondeA = [] }: ChatMessage): TaskKey[] | undefined {
  return _worksOn ?? (_taskExecution ? [_taskExecution, ..._duenos, ..._respondeA] : undefined);
}

/**
 * What the turns of the running turn's tasks have left. An agent that was cut, or is asked again for its task, is told to
 * repeat nothing of what it has done for it, and what it did meanwhile for others is no proof.
 */
export function turnsOfTasks({ panel, history }: Pick<ChatHost, 'panel' | 'history'>): readonly ChatMessage[] {
  const { _turnTaskUsers: tasks = [] } = panel;
  const messages = history();
  if (tasks.length === 0) return messages.slice(Math.max(messages.findLastIndex(drives), 0));
  let isOwn = false;
  return messages.filter((message) => {
    const wasOwn = isOwn;
    const keys = worksOn(message);
    if (keys) isOwn = tasks.some((task) => isNamed(task, keys));
    return wasOwn;
  });
}
