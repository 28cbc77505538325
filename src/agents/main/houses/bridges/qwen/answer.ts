// A whole Chat Completions answer, or an upstream error, as the Anthropic Messages API words it.
import { randomHex } from '../../../../../base/ids.ts';
import { type Fields, isRecord, parseJson, recordOf, recordsOf, textOf } from '../../../../../base/json.ts';
import { errorEnvelope, errorTypeOf, isContextError } from '../envelope.ts';
import { limpia } from './masking.ts';

export const TRUNCADA = 'Qwen cut a tool call short (its arguments were incomplete); nothing was run — ask again';

export const messageId = () => `msg_${randomHex(12)}`;
const toolId = () => `toolu_${randomHex(12)}`;

export interface UpstreamCall {
  id: string;
  name: string;
  arguments: string;
}

export interface ToolUse {
  id: string;
  name: string;
  input: Fields;
}

/** All of the calls, or null when any of them is malformed or cut: nothing is repaired, guessed or run in part. */
export function toolUsesOf(calls: UpstreamCall[], finish: unknown): ToolUse[] | null {
  if (calls.length > 0 && finish === 'length') return null;
  const uses: ToolUse[] = [];
  for (const { id, name, arguments: given } of calls) {
    const input = given.trim() ? parseJson(given) : {};
    if (!name || !isRecord(input)) return null;
    uses.push({ id: id || toolId(), name, input });
  }
  return uses;
}

export function stopReason(hasTools: boolean, finish: unknown): string {
  if (hasTools) return 'tool_use';
  return finish === 'length' ? 'max_tokens' : 'end_turn';
}

const count = (value: unknown, otherwise: number) => (typeof value === 'number' ? value : otherwise);

export const usageOf = (usage: unknown, estimate: number) => ({
  input_tokens: count(recordOf(usage).prompt_tokens, estimate),
  output_tokens: count(recordOf(usage).completion_tokens, 0),
});

/** Translates an answer. Null when a tool call was cut. `model` is the one that the CLI asked for. */
export function aAnthropic(answer: Fields, model: unknown): Fields | null {
  const { message, finish_reason } = recordsOf(answer.choices)[0] ?? {};
  const { content, tool_calls } = recordOf(message);
  const calls = recordsOf(tool_calls).map((call) => {
    const { name, arguments: given } = recordOf(call.function);
    return { id: textOf(call.id), name: textOf(name), arguments: textOf(given) };
  });
  const uses = toolUsesOf(calls, finish_reason);
  if (!uses) return null;
  return {
    id: messageId(),
    type: 'message',
    role: 'assistant',
    model,
    content: [
      ...(textOf(content) ? [{ type: 'text', text: content }] : []),
      ...uses.map((use) => ({ type: 'tool_use', ...use })),
    ],
    stop_reason: stopReason(uses.length > 0, finish_reason),
    stop_sequence: null,
    usage: usageOf(answer.usage, 0),
  };
}

function messageIn(body: string): string {
  const parsed = parseJson(body);
  if (parsed === undefined) return body;
  const { error, message } = recordOf(parsed);
  const { message: told, code } = recordOf(error);
  const said = [told, code, message].find((value) => typeof value === 'string' || typeof value === 'number');
  return String(said ?? '');
}

export function errorAnthropic(upstream: number, body: string): { status: number; text: string } {
  const status = upstream < 400 ? 502 : upstream;
  let message = upstream < 400 ? `Qwen answered ${upstream} (not followed)` : messageIn(body);
  if (status === 400 && isContextError(message)) message = `prompt is too long: ${message}`;
  return { status, text: errorEnvelope(errorTypeOf(status), limpia(message) || `Qwen ${status}`) };
}
