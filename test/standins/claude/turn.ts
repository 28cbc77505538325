import { resolve } from 'node:path';
import { clockTime, seconds, type Turn, uuid } from '../program/job.ts';
import { appendToLog, jsonLines } from '../program/output.ts';
import type { Action, Refusal, Usage } from '../scenario.ts';

interface Options {
  session: string;
  transcript: string;
  format: 'text' | 'json' | 'stream-json';
  model: string;
  tools: string[];
  deltas: boolean;
}

const usageRecord = ({ input, cached, output }: Usage, messages = 1) => ({
  input_tokens: input * messages,
  cache_creation_input_tokens: 0,
  cache_read_input_tokens: cached * messages,
  output_tokens: output * messages,
});

function toolCall(action: Action): { name: string; input: object } {
  switch (action.do) {
    case 'run':
      return { name: 'Bash', input: { command: action.command } };
    case 'read':
      return { name: 'Read', input: { file_path: resolve(action.path) } };
    case 'edit':
      return { name: 'Edit', input: { file_path: resolve(action.path), old_string: 'old', new_string: 'new' } };
    case 'tool':
      return { name: action.name, input: action.input ?? {} };
  }
}

interface Failure {
  status: number;
  kind: string;
  text: string;
  /** How often the program asks again before it gives up, and what it calls the failure meanwhile. */
  retries: number;
  retriedAs?: string;
  /** Its closer code, and why the answer stopped. */
  code?: string;
  stop?: string;
}

const RETRIES_MAX = 10;
const FLAGGED =
  "API Error: Opus 5.5's safeguards flagged this message (https://www.anthropic.com/legal/aup). This sometimes happens with safe, normal conversations. Claude Code can't respond to this message with Opus 5.5.\n\nTry rephrasing the request in a new session.";
const GO_ON =
  'Output token limit hit. Resume directly — no apology, no recap of what you were doing. Pick up mid-thought if that is where the cut happened. Break remaining work into smaller pieces.';

function apiFailure(status: number, message: string): Failure {
  if (status === 429) {
    const text = `API Error: Server is temporarily limiting requests (not your usage limit) · ${message}`;
    return { status, kind: 'rate_limit', text, retries: RETRIES_MAX };
  }
  if (status >= 500) {
    const text = `API Error: ${status} ${message}. This is a server-side issue, usually temporary — try again in a moment.`;
    const retriedAs = status === 529 ? 'overloaded' : 'server_error';
    return { status, kind: 'server_error', text, retries: RETRIES_MAX, retriedAs };
  }
  return { status, kind: 'unknown', text: status ? `API Error: ${status} ${message}` : message, retries: 0 };
}

function failureOf(refusal: Required<Refusal>): Failure {
  switch (refusal.do) {
    case 'limit': {
      const time = clockTime(new Date(refusal.resetsAt)).replace(' ', '').toLowerCase();
      const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
      const text = `You've hit your 5-hour limit · resets ${time} (${timeZone})`;
      return { status: 429, kind: 'rate_limit', text, retries: 0, code: 'usage_limit_reached' };
    }
    case 'flagged':
      return { status: 0, kind: 'invalid_request', text: FLAGGED, retries: 0, stop: 'refusal' };
    case 'lostSession': {
      const text = 'Failed to authenticate. API Error: 401 OAuth token has expired.';
      return { status: 401, kind: 'authentication_failed', text, retries: 2 };
    }
    case 'apiError':
      return apiFailure(refusal.status, refusal.message);
  }
}

const retriesOf = ({ status, kind, retries, retriedAs = kind }: Failure) =>
  Array.from({ length: retries }, (_, before) => ({
    type: 'system',
    subtype: 'api_retry',
    attempt: before + 1,
    max_retries: RETRIES_MAX,
    retry_delay_ms: 500 * 2 ** before,
    error_status: status,
    error: retriedAs,
  }));

function deltasOf(text: string): object[] {
  const words = text.split(/(?<=\s)/);
  return [
    { type: 'content_block_start', content_block: { type: 'text', text: '' } },
    ...words.map((word) => ({ type: 'content_block_delta', delta: { type: 'text_delta', text: word } })),
    { type: 'content_block_stop' },
  ].map((event) => ({ type: 'stream_event', event: { ...event, index: 0 }, parent_tool_use_id: null }));
}

const rateLimit = (status: string, resetsAt: number) => ({
  type: 'rate_limit_event',
  rate_limit_info: { status, resetsAt: seconds(resetsAt), rateLimitType: 'five_hour', isUsingOverage: false },
});

const DENIED = 'Permission to use this tool has been denied.';

const KILLED =
  'Exit code 137\n\n\nThis command was cut off: it was killed while Claude Code was shutting down, so any exit code comes from the kill, not from the command.';

const ALLOWED = { type: 'rate_limit_event', rate_limit_info: { status: 'allowed', isUsingOverage: false } };

/** What the model reads of a tool call. */
function toolResult(id: string, action: Action) {
  if (action.refused) return { type: 'tool_result', content: DENIED, is_error: true, tool_use_id: id };
  const exitCode = action.do === 'run' ? (action.exitCode ?? 0) : 0;
  const content = [...(exitCode ? [`Exit code ${exitCode}`] : []), action.output ?? ''].join('\n');
  return { type: 'tool_result', tool_use_id: id, content, is_error: exitCode !== 0 };
}

export function claudeTurn({ session, transcript, format, model, tools, deltas }: Options, usage: Usage): Turn {
  const started = Date.now();
  const cwd = process.cwd();
  let count = 0;
  const denials: object[] = [];

  const lines = (events: object[]) =>
    events.map((event) => jsonLines({ ...event, session_id: session, uuid: uuid() })).join('');
  const stream = (...events: object[]) => (format === 'stream-json' ? lines(events) : '');

  const assistant = (block: object) => ({
    type: 'assistant',
    message: {
      id: `msg_${++count}`,
      type: 'message',
      role: 'assistant',
      model,
      content: [block],
      stop_reason: null,
      usage: usageRecord(usage),
    },
    parent_tool_use_id: null,
  });

  /** The first one shows that the plan still allows the turn. */
  const reply = (block: object) => [assistant(block), ...(count === 1 ? [ALLOWED] : [])];

  function remember(role: 'user' | 'assistant', content: unknown): void {
    appendToLog(transcript, {
      type: role,
      message: { role, content },
      sessionId: session,
      uuid: uuid(),
      cwd,
      entrypoint: 'sdk-cli',
    });
  }

  const begun = () => {
    const permissionMode = 'bypassPermissions';
    return { type: 'system', subtype: 'init', cwd, tools, mcp_servers: [], model, permissionMode };
  };

  const user = (content: object, more: object) => ({
    type: 'user',
    message: { role: 'user', content: [content] },
    parent_tool_use_id: null,
    ...more,
  });

  /**
   * The last event. As in the real program, its type is not the first field, and its usage is that of all messages
   * together.
   */
  function result(text: string, failure?: Failure, more = {}): string {
    if (format === 'text') return `${text}\n`;
    return lines([
      {
        stop_reason: failure ? (failure.stop ?? 'stop_sequence') : 'end_turn',
        total_cost_usd: 0,
        usage: usageRecord(usage, count),
        permission_denials: denials,
        terminal_reason: failure ? 'api_error' : 'completed',
        is_error: failure !== undefined,
        num_turns: count + (failure ? 1 : 0),
        // A refused turn says so too; only `is_error` tells them apart.
        subtype: 'success',
        api_error_status: failure?.status || null,
        api_error: failure?.code,
        result: text,
        type: 'result',
        duration_ms: Date.now() - started,
        ...more,
      },
    ]);
  }

  return {
    begin(prompt) {
      remember('user', prompt);
      return stream(begun());
    },
    block(prompt, reason) {
      const content = `UserPromptSubmit operation blocked by hook:\n${reason}\n\nOriginal prompt: ${prompt}`;
      const kind = 'blocked_by_hook';
      const told = {
        type: 'system',
        subtype: 'informational',
        content,
        prompt_submit_outcome: { kind, prompt_kept: false, reason },
      };
      const ending = { stop_reason: null, terminal_reason: undefined, prompt_ending: { kind } };
      return stream(begun(), told) + result(content, undefined, ending);
    },
    say: (text) => stream(...(deltas ? deltasOf(text) : []), ...reply({ type: 'text', text })),
    think: (thinking) => stream(...reply({ type: 'thinking', thinking, signature: '' })),
    act(action) {
      const id = `toolu_${count}`;
      const { name, input } = toolCall(action);
      if (action.refused) denials.push({ tool_name: name, tool_use_id: id, tool_input: input });
      const meta = { id, ...(action.refused && { non_execution_kind: 'permission-rule', refused_by: 'rule' }) };
      const killed = { type: 'tool_result', content: KILLED, is_error: true, tool_use_id: id };
      return {
        start: stream(...reply({ type: 'tool_use', id, name, input })),
        cut: action.do === 'run' ? stream(user(killed, { tool_result_meta: [{ id }] })) : undefined,
        end: stream(user(toolResult(id, action), { tool_result_meta: [meta] })),
      };
    },
    sendOn(hook) {
      const text = hook === undefined ? GO_ON : `Stop hook feedback:\n${hook}\n`;
      const more = { isSynthetic: true, ...(hook !== undefined && { hook_feedback: { event: 'Stop', text_at: 20 } }) };
      return stream(user({ type: 'text', text }, more));
    },
    quota: ({ resetsAt }) => stream(rateLimit('allowed', resetsAt)),
    refuse(refusal) {
      const failure = failureOf(refusal);
      const signal = refusal.do === 'limit' ? [rateLimit('rejected', refusal.resetsAt)] : [];
      const notice = {
        type: 'assistant',
        message: {
          id: uuid(),
          type: 'message',
          role: 'assistant',
          model: '<synthetic>',
          content: [{ type: 'text', text: failure.text }],
          stop_reason: 'stop_sequence',
          usage: usageRecord(usage, 0),
        },
        parent_tool_use_id: null,
        error: failure.kind,
        is_api_error_message: true,
        api_error: failure.code,
      };
      return stream(...retriesOf(failure), ...signal, notice) + result(failure.text, failure);
    },
    finish(answer) {
      remember('assistant', [{ type: 'text', text: answer }]);
      return result(answer);
    },
  };
}
