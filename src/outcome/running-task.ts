// The line of a chat whose work goes on after its reply.
import { HOUR } from '../base/durations.ts';
import { numberOf, textOf } from '../base/json.ts';
import type { MaybeText } from '../base/prose.ts';
import { fmtMsgTs } from '../chat/message-time.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import type { RunningTask } from '../conversations/records.ts';
import { PLAN_LARGO } from '../plans/index.ts';

const STATE_MAX = 120;
const LIFETIME = 6 * HOUR;

/**
 * What goes on after the reply, if anything does. Only a long plan outlives one, whatever the reply says: what else its
 * agent has started ended with it, or is watched by nobody.
 */
export function detectRunningTask(host: Pick<ChatHost, 'panel' | 'plan'>): string | undefined {
  const plan = host.plan();
  // The timer may be that of a plan which has ended since.
  return host.panel._planTimer && PLAN_LARGO.enMarcha(plan) ? plan.titulo : undefined;
}

/** Takes the line away, wherever the chat has one. */
export function endRunningTask(host: Pick<ChatHost, 'history' | 'drawLines' | 'setRunningTask'>): void {
  for (const message of host.history().filter(({ runTask }) => runTask)) {
    delete message.runTask;
    host.drawLines(message);
  }
  host.setRunningTask(null);
}

export function nextRunningTask(before: RunningTask | undefined, state: MaybeText, now: number): RunningTask {
  return { state: textOf(state).slice(0, STATE_MAX), at: now, n: numberOf(before?.n) };
}

export const hasExpired = (task: RunningTask, now: number) => now - numberOf(task.at) > LIFETIME;

export function runTaskText(task: Partial<RunningTask> | undefined, now: number): string {
  const state = textOf(task?.state).trim();
  const time = task?.at ? fmtMsgTs(task.at, now) : '';
  return `tarea en curso${state && ` — ${state}`}${time && ` · ${time}`}`;
}
