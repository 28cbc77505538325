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

const NO_USAGE: Usage = { input: 0, cached: 0, output: 0 };

const usageRecord = ({ input, cached, output }: Usage) => ({
  input_tokens: input,
  cache_creation_input_tokens: 0,
  cache_read_input_tokens: cached,
  output_tokens: output,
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

function apiError(status: number, type: string, message: string): string {
  return `API Error: ${status} ${JSON.stringify({ type: 'error', error: { type, message } })}`;
}

function failureOf(refusal: Required<Refusal>): { status: number; kind: string; text: string } {
  switch (refusal.do) {
    case 'limit': {
      const time = clockTime(new Date(refusal.resetsAt)).replace(' ', '').toLowerCase();
      return { status: 429, kind: 'rate_limit', text: `You've hit your limit · resets ${time}` };
    }
    case 'lostSession': {
      const error = apiError(401, 'authentication_error', 'OAuth token has expired.');
      return { status: 401, kind: 'authentication_failed', text: `${error} · Please run /login` };
    }
    case 'apiError': {
      const { status, message } = refusal;
      return { status, kind: 'unknown', text: status ? apiError(status, 'api_error', message) : message };
    }
  }
}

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
  rate_limit_info: { status, resetsAt: seconds(resetsAt), rateLimitType: 'five_hour' },
});

export function claudeTurn({ session, transcript, format, model, tools, deltas }: Options, usage: Usage): Turn {
  const started = Date.now();
  const cwd = process.cwd();
  let count = 0;

  const lines = (events: object[]) => events.map((event) => jsonLines({ ...event, session_id: session })).join('');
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

  function remember(role: 'user' | 'assistant', content: unknown): void {
    appendToLog(transcript, { type: role, message: { role, content }, sessionId: session, uuid: uuid(), cwd });
  }

  function result(text: string, used: Usage, failure?: { status: number }): string {
    if (format === 'text') return `${text}\n`;
    return lines([
      {
        type: 'result',
        // The real program says "success" for a refused turn too; only `is_error` tells them apart.
        subtype: 'success',
        is_error: failure !== undefined,
        api_error_status: failure?.status || null,
        duration_ms: Date.now() - started,
        num_turns: count,
        result: text,
        total_cost_usd: 0,
        usage: usageRecord(used),
        permission_denials: [],
      },
    ]);
  }

  return {
    begin(prompt) {
      remember('user', prompt);
      return stream({ type: 'system', subtype: 'init', cwd, model, tools, mcp_servers: [] });
    },
    say: (text) => stream(...(deltas ? deltasOf(text) : []), assistant({ type: 'text', text })),
    think: (thinking) => stream(assistant({ type: 'thinking', thinking, signature: '' })),
    act(action) {
      const id = `toolu_${count}`;
      const failed = action.do === 'run' && Boolean(action.exitCode);
      const content = [{ type: 'tool_result', tool_use_id: id, content: action.output ?? '', is_error: failed }];
      return {
        start: stream(assistant({ type: 'tool_use', id, ...toolCall(action) })),
        end: stream({ type: 'user', message: { role: 'user', content }, parent_tool_use_id: null }),
      };
    },
    quota: ({ resetsAt }) => stream(rateLimit('allowed', resetsAt)),
    refuse(refusal) {
      const failure = failureOf(refusal);
      const signal = refusal.do === 'limit' ? [rateLimit('rejected', refusal.resetsAt)] : [];
      const notice = { ...assistant({ type: 'text', text: failure.text }), error: failure.kind };
      return stream(...signal, notice) + result(failure.text, NO_USAGE, failure);
    },
    finish(answer) {
      remember('assistant', [{ type: 'text', text: answer }]);
      return result(answer, usage);
    },
  };
}
