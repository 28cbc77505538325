// A Chat Completions stream as Anthropic stream events. Text goes out as it comes. Tool calls, whose pieces may arrive
// interleaved, go out whole at the end.
import { type Fields, isRecord, recordOf, textOf } from '../../../../../base/json.ts';
import { messageId, stopReason, TRUNCADA, toolUsesOf, type UpstreamCall, usageOf } from './answer.ts';
import { limpia } from './masking.ts';

/**
 * The most pieces without an event. The CLI drops an answer, and asks again, after five minutes without one. Long
 * thoughts and calls take more.
 */
const SILENT_MAX = 50;

export interface StreamTranslator {
  trozo(chunk: unknown): void;
  /** Takes a piece that was no JSON: the answer can no longer be trusted. */
  trozoIlegible(): void;
  /** Ends the stream, with whether it said that it is done. */
  acaba(isDone: boolean): void;
  error(reason: string): void;
  terminado(): boolean;
  /** Whether the answer is complete, whatever happens to the connection. */
  vioFin(): boolean;
}

export function traductorSSE(emit: (event: string) => void, model: unknown, estimate: number): StreamTranslator {
  const calls: UpstreamCall[] = [];
  const callAt = new Map<number, UpstreamCall>();
  let started = false;
  let closed = false;
  let unreadable = false;
  /** Pieces since the last event. */
  let silent = 0;
  let textBlock: number | undefined;
  let nextBlock = 0;
  let finish: unknown;
  let usage: unknown;

  function send(type: string, fields: Fields = {}): void {
    silent = 0;
    emit(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`);
  }

  function start(): void {
    if (started) return;
    started = true;
    const message = { id: messageId(), type: 'message', role: 'assistant', model, content: [] };
    const nothing = { stop_reason: null, stop_sequence: null, usage: { input_tokens: estimate, output_tokens: 0 } };
    send('message_start', { message: { ...message, ...nothing } });
  }

  function closeText(): void {
    if (textBlock === undefined) return;
    send('content_block_stop', { index: textBlock });
    textBlock = undefined;
  }

  function addText(text: string): void {
    if (textBlock === undefined) {
      textBlock = nextBlock++;
      send('content_block_start', { index: textBlock, content_block: { type: 'text', text: '' } });
    }
    // Nearly every event is one of these, and only its text needs an encoder.
    const head = `event: content_block_delta\ndata: {"type":"content_block_delta","index":${textBlock},"delta":`;
    emit(`${head}{"type":"text_delta","text":${JSON.stringify(text)}}}\n\n`);
    silent = 0;
  }

  function addCall(piece: Fields): void {
    const index = Number.isInteger(piece.index) ? Number(piece.index) : 0;
    const id = textOf(piece.id);
    let call = callAt.get(index);
    if (!call || (call.id && id && call.id !== id)) {
      call = { id: '', name: '', arguments: '' };
      calls.push(call);
      callAt.set(index, call);
    }
    const { name, arguments: given } = recordOf(piece.function);
    call.id ||= id;
    call.name += textOf(name);
    call.arguments += textOf(given);
  }

  function fail(reason: string): void {
    if (closed) return;
    closed = true;
    start();
    closeText();
    send('error', { error: { type: 'api_error', message: limpia(reason) } });
  }

  return {
    trozo(chunk) {
      if (closed) return;
      const { error, choices, usage: told } = recordOf(chunk);
      if (error) {
        const { message, code } = recordOf(error);
        return fail(`Qwen: ${message || code || 'stream error'}`);
      }
      start();
      if (++silent > SILENT_MAX) send('ping');
      if (told) usage = told;
      const choice = Array.isArray(choices) && choices.find(isRecord);
      if (!choice) return;
      const { content, tool_calls } = recordOf(choice.delta);
      if (textOf(content)) addText(textOf(content));
      if (Array.isArray(tool_calls)) tool_calls.filter(isRecord).forEach(addCall);
      if (choice.finish_reason) finish = choice.finish_reason;
    },
    trozoIlegible() {
      unreadable = true;
    },
    acaba(isDone) {
      if (closed) return;
      if (!finish && !isDone) return fail('the Qwen stream ended before finishing');
      if (unreadable) return fail('the Qwen stream sent an unreadable fragment');
      const uses = toolUsesOf(calls, finish);
      if (!uses) return fail(TRUNCADA);
      closed = true;
      start();
      closeText();
      for (const { input, ...use } of uses) {
        const index = nextBlock++;
        const partial_json = JSON.stringify(input);
        send('content_block_start', { index, content_block: { type: 'tool_use', ...use, input: {} } });
        send('content_block_delta', { index, delta: { type: 'input_json_delta', partial_json } });
        send('content_block_stop', { index });
      }
      const delta = { stop_reason: stopReason(uses.length > 0, finish), stop_sequence: null };
      send('message_delta', { delta, usage: usageOf(usage, estimate) });
      send('message_stop');
    },
    error: fail,
    terminado: () => closed,
    vioFin: () => Boolean(finish),
  };
}
