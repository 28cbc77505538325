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
  /** How often the program asks again before it gives up. */
  retries: number;
}

const RETRIES_MAX = 10;

function apiFailure(status: number, message: string): Failure {
  if (status === 429) {
    const text = `API Error: Server is temporarily limiting requests (not your usage limit) · ${message}`;
    return { status, kind: 'rate_limit', text, retries: RETRIES_MAX };
  }
  if (status >= 500) {
    const text = `API Error: ${status} ${message}. This is a server-side issue, usually temporary — try again in a moment.`;
    return { status, kind: status === 529 ? 'overloaded' : 'server_error', text, retries: RETRIES_MAX };
  }
  return { status, kind: 'unknown', text: status ? `API Error: ${status} ${message}` : message, retries: 0 };
}

function failureOf(refusal: Required<Refusal>): Failure {
  switch (refusal.do) {
    case 'limit': {
      const time = clockTime(new Date(refusal.resetsAt)).replace(' ', '').toLowerCase();
      const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
      const text = `You've hit your 5-hour limit · resets ${time} (${timeZone})`;
      return { status: 429, kind: 'rate_limit', text, retries: 0 };
    }
    case 'lostSession': {
      const text = 'Failed to authenticate. API Error: 401 OAuth token has expired.';
      return { status: 401, kind: 'authentication_failed', text, retries: 2 };
    }
    case 'apiError':
      return apiFailure(refusal.status, refusal.message);
  }
}

const retriesOf = ({ status, kind, retries }: Failure) =>
  Array.from({ length: retries }, (_, before) => ({
    type: 'system',
    subtype: 'api_retry',
    attempt: before + 1,
    max_retries: RETRIES_MAX,
    retry_delay_ms: 500 * 2 ** before,
    error_status: status,
    error: kind,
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

const ALLOWED = { type: 'rate_limit_event', rate_limit_info: { status: 'allowed', isUsingOverage: false } };

/** What the model reads of a tool call. */
function toolResult(id: string, action: Action) {
  const exitCode = action.do === 'run' ? (action.exitCode ?? 0) : 0;
  const content = [...(exitCode ? [`Exit code ${exitCode}`] : []), action.output ?? ''].join('\n');
  return { type: 'tool_result', tool_use_id: id, content, is_error: exitCode !== 0 };
}

export function claudeTurn({ session, transcript, format, model, tools, deltas }: Options, usage: Usage): Turn {
  const started = Date.now();
  const cwd = process.cwd();
  let count = 0;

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
    appendToLog(transcript, { type: role, message: { role, content }, sessionId: session, uuid: uuid(), cwd });
  }

  /** As in the real program, the type is not the first field, and the usage is that of all messages together. */
  function result(text: string, failure?: Failure): string {
    if (format === 'text') return `${text}\n`;
    return lines([
      {
        stop_reason: failure ? 'stop_sequence' : 'end_turn',
        total_cost_usd: 0,
        usage: usageRecord(usage, count),
        permission_denials: [],
        terminal_reason: failure ? 'api_error' : 'completed',
        is_error: failure !== undefined,
        num_turns: count + (failure ? 1 : 0),
        // For a refused turn too; only `is_error` tells them apart.
        subtype: 'success',
        api_error_status: failure?.status || null,
        result: text,
        type: 'result',
        duration_ms: Date.now() - started,
      },
    ]);
  }

  return {
    begin(prompt) {
      remember('user', prompt);
      const permissionMode = 'bypassPermissions';
      return stream({ type: 'system', subtype: 'init', cwd, tools, mcp_servers: [], model, permissionMode });
    },
    say: (text) => stream(...(deltas ? deltasOf(text) : []), ...reply({ type: 'text', text })),
    think: (thinking) => stream(...reply({ type: 'thinking', thinking, signature: '' })),
    act(action) {
      const id = `toolu_${count}`;
      const content = [toolResult(id, action)];
      return {
        start: stream(...reply({ type: 'tool_use', id, ...toolCall(action) })),
        end: stream({ type: 'user', message: { role: 'user', content }, parent_tool_use_id: null }),
      };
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
      };
      return stream(...retriesOf(failure), ...signal, notice) + result(failure.text, failure);
    },
    finish(answer) {
      remember('assistant', [{ type: 'text', text: answer }]);
      return result(answer);
    },
  };
}
