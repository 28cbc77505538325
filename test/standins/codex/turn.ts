import { writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { clockTime, seconds, type Turn } from '../program/job.ts';
import { appendToLog, jsonLines, STDERR, write } from '../program/output.ts';
import type { Action, Refusal, Usage } from '../scenario.ts';
import { cacheModels } from './home.ts';

interface Options {
  home: string;
  thread: string;
  resumes: boolean;
  rollout: string;
  json: boolean;
  answerFile?: string;
}

const LOST_SESSION = 'Your access token could not be refreshed because your session has ended. Please log in again.';
const SESSION_MINUTES = 300;
const WEEK_MINUTES = 10_080;

function commandItem(command: string, output = '', exitCode = 0): { open: object; done: object } {
  return {
    open: { type: 'command_execution', command, aggregated_output: '', exit_code: null },
    done: { aggregated_output: output, exit_code: exitCode, status: exitCode ? 'failed' : 'completed' },
  };
}

/** The item while it is under way, and what its completion changes. */
function itemOf(action: Action): { open: object; done?: object } {
  switch (action.do) {
    case 'run':
      return commandItem(action.command, action.output, action.exitCode);
    case 'read':
      return commandItem(`cat ${action.path}`, action.output);
    case 'edit':
      return { open: { type: 'file_change', changes: [{ path: resolve(action.path), kind: 'update' }] } };
    case 'tool':
      return {
        open: { type: 'mcp_tool_call', server: 'standin', tool: action.name, arguments: action.input ?? {} },
        done: { result: { content: [{ type: 'text', text: action.output ?? '' }] } },
      };
  }
}

function resetTime(date: Date): string {
  if (date.toDateString() === new Date().toDateString()) return clockTime(date);
  const day = date.getDate();
  const ending = (Math.floor(day / 10) !== 1 && ['th', 'st', 'nd', 'rd'][day % 10]) || 'th';
  return `${date.toDateString().slice(4, 7)} ${day}${ending}, ${date.getFullYear()} ${clockTime(date)}`;
}

function messageFor(refusal: Required<Refusal>): string {
  switch (refusal.do) {
    case 'limit':
      return `You've hit your usage limit. Upgrade to Pro or try again at ${resetTime(new Date(refusal.resetsAt))}.`;
    case 'lostSession':
      return LOST_SESSION;
    case 'apiError':
      return refusal.status ? `unexpected status ${refusal.status}: ${refusal.message}` : refusal.message;
  }
}

/** With microseconds, like the real one: three digits alone could pass for a status such as 503. */
const logTime = () => new Date().toISOString().replace('Z', '000Z');

const logged = (payload: object) => ({ type: 'event_msg', payload });

function loggedMessage(role: 'user' | 'assistant', text: string): object {
  const content = [{ type: role === 'user' ? 'input_text' : 'output_text', text }];
  return { type: 'response_item', payload: { type: 'message', role, content } };
}

export function codexTurn({ home, thread, resumes, rollout, json, answerFile }: Options, usage: Usage): Turn {
  const cwd = process.cwd();
  let count = 0;

  const stream = (...events: object[]) => (json ? jsonLines(...events) : '');
  const completed = (item: object) => stream({ type: 'item.completed', item: { id: `item_${count++}`, ...item } });

  return {
    begin(prompt) {
      const opening = [
        { type: 'session_meta', payload: { id: thread, cwd, originator: 'codex_exec' } },
        loggedMessage('user', `<environment_context>\n  <cwd>${cwd}</cwd>\n</environment_context>`),
      ];
      cacheModels(home);
      appendToLog(rollout, ...(resumes ? [] : opening), loggedMessage('user', prompt));
      return stream({ type: 'thread.started', thread_id: thread }, { type: 'turn.started' });
    },
    say: (text) => completed({ type: 'agent_message', text }),
    think: (text) => completed({ type: 'reasoning', text }),
    act(action) {
      const { open, done } = itemOf(action);
      const item = { id: `item_${count++}`, ...open };
      return {
        start: stream({ type: 'item.started', item: { ...item, status: 'in_progress' } }),
        end: stream({ type: 'item.completed', item: { ...item, status: 'completed', ...done } }),
      };
    },
    quota({ session, weekly, resetsAt }) {
      const weekEnds = Date.now() + WEEK_MINUTES * 60_000;
      const limits = {
        primary: { used_percent: session, window_minutes: SESSION_MINUTES, resets_at: seconds(resetsAt) },
        secondary: { used_percent: weekly, window_minutes: WEEK_MINUTES, resets_at: seconds(weekEnds) },
        plan_type: 'plus',
      };
      appendToLog(rollout, logged({ type: 'token_count', info: null, rate_limits: limits }));
      return '';
    },
    refuse(refusal) {
      const message = messageFor(refusal);
      if (refusal.do === 'lostSession') {
        write(STDERR, `${logTime()} ERROR codex_core::auth: Failed to refresh token: ${message}\n`);
      }
      if (!json) write(STDERR, `ERROR: ${message}\n`);
      return stream({ type: 'error', message }, { type: 'turn.failed', error: { message } });
    },
    finish(answer) {
      const { input, cached, output } = usage;
      const ending = logged({ type: 'task_complete', last_agent_message: answer });
      appendToLog(rollout, loggedMessage('assistant', answer), ending);
      if (answerFile) writeFileSync(answerFile, answer);
      const tokens = { input_tokens: input + cached, cached_input_tokens: cached, output_tokens: output };
      return json ? jsonLines({ type: 'turn.completed', usage: tokens }) : `${answer}\n`;
    },
  };
}
