/*
 * Produces what one turn of `codex exec` prints and what it leaves on disk. `codexTurn` returns a
 * set of callbacks that hand their standard output back as text, while stderr, the rollout and the
 * answer file are written directly. With `json` that text consists of event lines; without it, it
 * stays empty until `finish` returns the plain answer. `begin` belongs first, since it opens the
 * rollout, and a turn closes with `finish` or `refuse`. The token total that `finish` logs is
 * where the next turn of the thread starts counting.
 */
import { writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { clockTime, seconds, type Turn } from '../program/job.ts';
import { appendToLog, jsonLines, STDERR, write } from '../program/output.ts';
import type { Action, Refusal, Usage } from '../scenario.ts';
import { cacheModels, tokensOfThread } from './home.ts';
import { shellWord } from './shell-word.ts';

interface Options {
  home: string;
  thread: string;
  /**
   * Must fit `rollout`: when it is false, `begin` writes the head of the file, and when it is
   * true, that head is expected to be there.
   */
  resumes: boolean;
  rollout: string;
  json: boolean;
  /**
   * Written by `finish` alone, so a refused turn leaves the file as it was.
   */
  answerFile?: string;
}

/**
 * Word for word the `session` entry of `CODEX_ENDINGS`. A change to one has to be made to the
 * other.
 */
const LOST_SESSION =
  'Your access token could not be refreshed because your refresh token was revoked. Please log out and sign in again.';
/**
 * Stops in mid-sentence: `messageFor` adds the time and the full stop. The apostrophe is the curly
 * one, which a comparison has to respect.
 */
const LIMIT =
  'You’ve hit your usage limit. Upgrade to Pro (https://chatgpt.com/explore/pro), visit https://chatgpt.com/settings/usage to purchase more credits or try again at';
const FLAGGED =
  'This content was flagged for possible cybersecurity risk. If this seems wrong, try rephrasing your request.';
/**
 * Hides the global `URL` class within this module.
 */
const URL = 'http://127.0.0.1/v1/responses';
/**
 * Any status that is missing here, such as 418, is called `<unknown status code>` by `messageFor`.
 */
const REASONS: Record<number, string> = {
  401: 'Unauthorized',
  402: 'Payment Required',
  403: 'Forbidden',
  503: 'Service Unavailable',
};
/** It says this of a provider that is busy. Of any other status it quotes the answer. */
const BUSY: Record<number, string> = {
  429: 'exceeded retry limit, last status: 429 Too Many Requests',
  500: 'We’re currently experiencing high demand, which may cause temporary errors.',
};
/**
 * Goes to stderr at the start of every turn, good ones included, so output on stderr does not mean
 * that a turn failed.
 */
const NO_ALIASES =
  'WARNING: proceeding, even though we could not create PATH aliases: Cannot create Codex helper binaries';
const ATTEMPTS = 5;
/**
 * Five hours of 60 minutes.
 */
const SESSION_MINUTES = 300;
/**
 * Seven days: 7 × 24 × 60.
 */
const WEEK_MINUTES = 10_080;

/**
 * Splits a command into what is known at its start and what its end changes. `cat notes.md` holds
 * a space, so it shows up as `/bin/bash -lc 'cat notes.md'`. An exit code other than 0 makes the
 * item `failed`. An output or exit code passed as undefined falls back to the empty text and 0.
 */
function commandItem(command: string, output = '', exitCode = 0): { open: object; done: object } {
  return {
    open: {
      type: 'command_execution',
      command: `/bin/bash -lc ${shellWord(command)}`,
      aggregated_output: '',
      exit_code: null,
    },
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
      // Relative paths become absolute against the current folder: `a.ts` in `/work` is reported
      // as `/work/a.ts`. There is no `done`, as nothing but the status changes at the end.
      return { open: { type: 'file_change', changes: [{ path: resolve(action.path), kind: 'update' }] } };
    case 'tool':
      return {
        open: { type: 'mcp_tool_call', server: 'standin', tool: action.name, arguments: action.input ?? {} },
        done: { result: { content: [{ type: 'text', text: action.output ?? '' }] } },
      };
  }
}

/**
 * A time on the present day is given without its date. Otherwise the result starts like `Dec 31st,
 * 2026 `. Both the comparison and the date use local time, and `toDateString` is English whatever
 * the locale, so characters 4 to 6 are the month.
 */
function resetTime(date: Date): string {
  if (date.toDateString() === new Date().toDateString()) return clockTime(date);
  const day = date.getDate();
  // 31 has the last digit 1 and gets `st`. 12 is among the tens, where the first condition is
  // false, and gets `th`. 25 finds nothing at index 5 and gets `th` as well.
  const ending = (Math.floor(day / 10) !== 1 && ['th', 'st', 'nd', 'rd'][day % 10]) || 'th';
  return `${date.toDateString().slice(4, 7)} ${day}${ending}, ${date.getFullYear()} ${clockTime(date)}`;
}

/**
 * `Required` means that the optional fields of a refusal must have been filled in before it gets
 * here.
 */
function messageFor(refusal: Required<Refusal>): string {
  switch (refusal.do) {
    case 'limit':
      return `${LIMIT} ${resetTime(new Date(refusal.resetsAt))}.`;
    case 'lostSession':
      return LOST_SESSION;
    case 'flagged':
      return FLAGGED;
    case 'apiError': {
      const { status, message } = refusal;
      // For a 400 the message is the JSON body itself, without status or address, so a reader has
      // to parse it to reach the inner text.
      if (status === 400) return JSON.stringify({ error: { message, type: 'invalid_request_error', param: null } });
      const reason = REASONS[status] ?? '<unknown status code>';
      // The order decides: 429 and 500 get their fixed sentence and drop `message`, 503 becomes
      // `unexpected status 503 Service Unavailable: …`, and status 0, where no answer came, leaves
      // `message` bare.
      return BUSY[status] ?? (status ? `unexpected status ${status} ${reason}: ${message}, url: ${URL}` : message);
    }
  }
}

/** Logs with microseconds, like the real one: three digits alone could pass for a status such as 503. */
function log(entry: string): void {
  // `12:00:00.503Z` becomes `12:00:00.503000Z`.
  write(STDERR, `${new Date().toISOString().replace('Z', '000Z')} ${entry}\n`);
}

const logged = (payload: object) => ({ type: 'event_msg', payload });

function loggedMessage(role: 'user' | 'assistant', text: string): object {
  const content = [{ type: role === 'user' ? 'input_text' : 'output_text', text }];
  return { type: 'response_item', payload: { type: 'message', role, content } };
}

/** A turn that is told to end says nothing, and leaves a note in its thread. Before it, the program dies of the signal. */
function endOnTerm(rollout: string): void {
  // Any listener that is there already keeps its place. Without this check a second call would
  // leave the note twice.
  if (process.listenerCount('SIGTERM') > 0) return;
  // Once a listener is set, Node no longer ends the process on SIGTERM, so the handler has to exit
  // by itself, and it does so after logging the note.
  process.on('SIGTERM', () => {
    const note = '<turn_aborted>\nThe user interrupted the previous turn on purpose.\n</turn_aborted>';
    appendToLog(rollout, loggedMessage('user', note), logged({ type: 'turn_aborted', reason: 'interrupted' }));
    process.exit(1);
  });
}

export function codexTurn({ home, thread, resumes, rollout, json, answerFile }: Options, usage: Usage): Turn {
  const cwd = process.cwd();
  // Read before this turn logs anything. For a new thread there is no file yet, and the counts are
  // zero.
  const earlier = tokensOfThread(rollout);
  // Shared by `say`, `think` and `act`, so ids rise in the order in which items begin. Each turn
  // starts again at `item_0`, a resumed one too.
  let count = 0;

  // Returns the empty text outside JSON mode, which spares the callbacks from asking for the mode.
  const stream = (...events: object[]) => (json ? jsonLines(...events) : '');
  const completed = (item: object) => stream({ type: 'item.completed', item: { id: `item_${count++}`, ...item } });

  return {
    begin(prompt) {
      // `session_meta` must be the first line of the file: `folderOfThread` reads the folder of
      // the thread from there and nowhere else.
      const opening = [
        { type: 'session_meta', payload: { id: thread, cwd, originator: 'codex_exec' } },
        loggedMessage('user', `<environment_context>\n  <cwd>${cwd}</cwd>\n</environment_context>`),
      ];
      write(STDERR, `${NO_ALIASES}\n`);
      cacheModels(home);
      // A resumed thread has its opening from its first turn, so just the new prompt is added.
      appendToLog(rollout, ...(resumes ? [] : opening), loggedMessage('user', prompt));
      endOnTerm(rollout);
      // A resumed thread is announced as started too, under the id it had.
      return stream({ type: 'thread.started', thread_id: thread }, { type: 'turn.started' });
    },
    say: (text) => completed({ type: 'agent_message', text }),
    think: (text) => completed({ type: 'reasoning', text }),
    act(action) {
      const { open, done } = itemOf(action);
      // The id is taken once and used for both events, so they can be matched even if other items
      // come between them.
      const item = { id: `item_${count++}`, ...open };
      // Later spreads win. `done` comes last, so a command with exit code 1 turns `completed` into
      // `failed` and its null `exit_code` into 1. An unended action has a start and never an end.
      return {
        start: stream({ type: 'item.started', item: { ...item, status: 'in_progress' } }),
        end: action.unended ? '' : stream({ type: 'item.completed', item: { ...item, status: 'completed', ...done } }),
      };
    },
    quota({ session, weekly, resetsAt }) {
      // The given reset time belongs to the short window. The weekly one is set a full week from
      // now.
      const weekEnds = Date.now() + WEEK_MINUTES * 60_000;
      const limits = {
        primary: { used_percent: session, window_minutes: SESSION_MINUTES, resets_at: seconds(resetsAt) },
        secondary: { used_percent: weekly, window_minutes: WEEK_MINUTES, resets_at: seconds(weekEnds) },
        plan_type: 'plus',
      };
      // Quotas reach the rollout but not the output. With `info` null the line lacks
      // `total_token_usage`, so `tokensOfThread` passes over it and still finds the last real
      // total.
      appendToLog(rollout, logged({ type: 'token_count', info: null, rate_limits: limits }));
      return '';
    },
    // Logs nothing to the rollout, so a refused turn adds no tokens to its thread.
    refuse(refusal) {
      const message = messageFor(refusal);
      if (refusal.do === 'lostSession') {
        log('ERROR codex_login::auth::manager: Failed to refresh token status=401 Unauthorized');
      }
      // In JSON mode the same message travels in the events below instead.
      if (!json) write(STDERR, `ERROR: ${message}\n`);
      // A 400 and the refusals that are no API error fail at once, without a try to reconnect.
      const attempts = refusal.do === 'apiError' && refusal.status !== 400 ? ATTEMPTS : 0;
      return stream(
        ...Array.from({ length: attempts }, (_, index) => {
          // Counts from `1/5` to `5/5`. These lines have the same type as the final error, so it
          // takes `turn.failed` to know that the turn is over.
          return { type: 'error', message: `Reconnecting... ${index + 1}/${attempts} (${message})` };
        }),
        { type: 'error', message },
        { type: 'turn.failed', error: { message } },
      );
    },
    finish(answer) {
      const { input, cached, output } = usage;
      // `input` leaves out the cached tokens, while `input_tokens` includes them. With 100, 40 and
      // 10 from before and a turn of 20 input, 30 cached and 5 output, the totals are 150, 70 and
      // 15.
      const total = {
        input_tokens: earlier.input_tokens + input + cached,
        cached_input_tokens: earlier.cached_input_tokens + cached,
        output_tokens: earlier.output_tokens + output,
      };
      appendToLog(
        rollout,
        loggedMessage('assistant', answer),
        logged({ type: 'token_count', info: { total_token_usage: total } }),
        logged({ type: 'task_complete', last_agent_message: answer }),
      );
      // The file gets the bare answer, without the line feed that is printed behind it.
      if (answerFile) writeFileSync(answerFile, answer);
      // The usage is that of the whole thread, so the share of one turn is the difference from the
      // total before. The answer is not part of this event.
      return json ? jsonLines({ type: 'turn.completed', usage: total }) : `${answer}\n`;
    },
  };
}
