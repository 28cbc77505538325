// What Qwen answers, carried to the CLI.
import type { ClientRequest, IncomingMessage, ServerResponse } from 'node:http';
import { attempt, messageOf } from '../../../../../base/answer.ts';
import { type Fields, isRecord, parseJson } from '../../../../../base/json.ts';
import { MiB } from '../../../../../base/sizes.ts';
import { answerError, answerJson } from '../loopback.ts';
import { aAnthropic, errorAnthropic, TRUNCADA } from './answer.ts';
import { estimaTokens } from './estimate.ts';
import { limpia } from './masking.ts';
import { type StreamTranslator, traductorSSE } from './stream.ts';

/** The most bytes of a request's body, of an answer that is read whole, and of one line of a stream. */
export const LIMITE = 32 * MiB;

const EVENT_STREAM = {
  'content-type': 'text/event-stream',
  'cache-control': 'no-cache',
  connection: 'keep-alive',
};

/** Carries Qwen's answer to the CLI, once, whatever fails. `body` is the CLI's own request. */
export function relayAnswer(request: ClientRequest, response: ServerResponse, body: Fields): void {
  let answered = false;
  /** What a failed connection means by now. */
  let trouble = 'Qwen unreachable';
  let translator: StreamTranslator | undefined;
  /** Events that have not gone on yet. What came together goes on together: a single event is small. */
  let events = '';

  function add(event: string): void {
    if (!events) process.nextTick(pass);
    events += event;
  }

  function pass(): void {
    if (events && !response.writableEnded) response.write(events);
    events = '';
  }

  function close(): void {
    pass();
    response.end();
  }

  function endWith(reason: string): void {
    if (answered) return;
    answered = true;
    if (translator) {
      translator.error(reason);
      close();
    } else if (!response.destroyed) answerError(response, 502, 'api_error', limpia(reason));
  }

  function finish(translating: StreamTranslator, isDone: boolean): void {
    if (answered) return;
    answered = true;
    translating.acaba(isDone);
    close();
  }

  function drop(reason: string): void {
    endWith(reason);
    request.destroy();
  }

  /** Ends an answer that was lost. It is complete once a finish reason was seen, whatever becomes of the connection. */
  function lose(reason: string): void {
    if (translator?.vioFin()) finish(translator, false);
    else endWith(reason);
  }

  function readWhole(upstream: IncomingMessage, use: (text: string) => void): void {
    const chunks: Buffer[] = [];
    let size = 0;
    upstream.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size > LIMITE) drop('Qwen answer too large');
      else chunks.push(chunk);
    });
    upstream.on('end', () => {
      if (answered) return;
      attempt(() => use(Buffer.concat(chunks).toString()));
      endWith('bad Qwen answer');
    });
  }

  function answerWhole(text: string): void {
    const answer = parseJson(text);
    if (!isRecord(answer)) return;
    const message = aAnthropic(answer, body.model);
    answered = true;
    if (message) answerJson(response, 200, JSON.stringify(message));
    else answerError(response, 502, 'api_error', TRUNCADA);
  }

  function stream(upstream: IncomingMessage): void {
    response.writeHead(200, EVENT_STREAM);
    const translating = traductorSSE(add, body.model, estimaTokens(body));
    translator = translating;
    let rest = '';

    function readPayload(payload: string): void {
      const chunk = parseJson(payload);
      try {
        if (chunk === undefined) translating.trozoIlegible();
        else translating.trozo(chunk);
      } catch {
        endWith('bad Qwen stream chunk');
      }
      if (answered || !translating.terminado()) return;
      answered = true;
      close();
      request.destroy();
    }

    function readLine(line: string): void {
      const payload = line.startsWith('data:') ? line.slice('data:'.length).trim() : '';
      if (payload === '[DONE]') finish(translating, true);
      else if (payload && !answered) readPayload(payload);
    }

    upstream.setEncoding('utf8').on('data', (text: string) => {
      const lines = text.split('\n');
      lines[0] = rest + lines[0];
      rest = lines.pop() ?? '';
      for (const line of lines) if (line) readLine(line.trim());
      if (rest.length > LIMITE) drop('Qwen stream line too large');
    });
    upstream.on('end', () => {
      readLine(rest.trim());
      finish(translating, false);
    });
  }

  const fail = (failure: Error) => lose(`${trouble}: ${messageOf(failure)}`);

  request.on('response', (upstream) => {
    trouble = 'Qwen connection lost';
    upstream.on('error', fail);
    upstream.on('aborted', () => lose(trouble));
    if (response.destroyed) request.destroy();
    else if (upstream.statusCode !== 200) {
      readWhole(upstream, (text) => {
        const error = errorAnthropic(upstream.statusCode ?? 0, text);
        answered = true;
        answerJson(response, error.status, error.text);
      });
    } else if (body.stream === true) stream(upstream);
    else readWhole(upstream, answerWhole);
  });
  request.on('timeout', () => drop('Qwen unreachable: Qwen timeout'));
  request.on('error', fail);
  response.on('close', () => {
    // The turn was stopped.
    if (response.writableFinished) return;
    answered = true;
    request.destroy();
  });
}
