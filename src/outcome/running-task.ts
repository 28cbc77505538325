// Work that an agent says goes on after its reply.

import { HOUR } from '../base/durations.ts';
import { numberOf, textOf } from '../base/json.ts';
import { type MaybeText, wholeWords } from '../base/prose.ts';
import { fmtMsgTs } from '../chat/message-time.ts';
import type { RunningTask } from '../conversations/records.ts';

const STATE_MAX = 120;
const LIFETIME = 6 * HOUR;

const RUNNING = wholeWords(
  [
    '(?:sigue|est[aá]) (?:corriendo|en marcha|en curso|ejecut\\p{L}*)',
    'est[aá] en proceso',
    'queda corriendo',
    'en segundo plano',
    'still (?:running|in progress|going)',
    '(?:is|keeps) running',
    'in the background',
  ].join('|'),
);

const WILL_REPORT = wholeWords(
  [
    'te (?:aviso|avisar[eé]|informar[eé])',
    'ya te dir[eé]',
    'cuando (?:termine|acabe|finalice)',
    "I['’]?ll (?:tell|let you know|report|update)",
    'when it (?:finishes|completes|is done)',
    'will notify',
  ].join('|'),
);

/** Whether the reply says both that something keeps running and that the agent will report on it. */
export function detectRunningTask(text: MaybeText): boolean {
  return RUNNING.test(text ?? '') && WILL_REPORT.test(text ?? '');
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
