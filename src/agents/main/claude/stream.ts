// Reads the events of `claude --output-format stream-json`. Any field may be missing or of another type.
import { type CliFailureRecord, isLimitNoticeText } from '../../../accounts/failures/limits.ts';
import { type Fields, isRecord, numberOf, recordOf, recordsOf, textOf } from '../../../base/json.ts';

export interface StreamListeners {
  onSession(sid: string): void;
  onToolCall(block: Fields): void;
  onRateLimit(info: Fields): void;
  /** The provider did not answer, and is asked again. */
  onRetry(event: Fields): void;
  /** It has answered, or begins to. */
  onReply(): void;
  onResult(): void;
}

export interface ClaudeStream {
  read(event: Fields): void;
  /** A line was too long to be read; `head` is how it began. */
  noteLostLine(head: string): void;
  readonly facts: Readonly<StreamFacts>;
}

interface StreamFacts {
  sesion?: string;
  ctxFinal: number;
  /** Of the last result. */
  text: string;
  tokens: number;
  inputTokens: number | null;
  /** The result that says why the run failed. */
  failure?: CliFailureRecord;
  resultSeen: boolean;
  /** The agent went on after the last result, as a resumed session does after its filler. */
  workedSinceResult: boolean;
  /** Since the last result, a line was lost that may have been another one. */
  answerLost: boolean;
}

const OTHER_EVENT = /^\s*\{\s*"type"\s*:\s*"(?!result")/;

const tokensOf = (usage: Fields): number => numberOf(usage.input_tokens) + numberOf(usage.output_tokens);

/** Of a result without a text, such as for a session that is not there. What stands in brackets is for its makers. */
function reasonsIn(errors: unknown): string {
  const reasons = Array.isArray(errors) ? errors.map(textOf) : [];
  return reasons.filter((reason) => !reason.startsWith('[')).join('\n');
}

/** In a `resumed` session the last result decides; in any other a failure stands. */
export function createClaudeStream(resumed: boolean, listeners: StreamListeners): ClaudeStream {
  const facts: StreamFacts = {
    ctxFinal: 0,
    text: '',
    tokens: 0,
    inputTokens: null,
    resultSeen: false,
    workedSinceResult: false,
    answerLost: false,
  };

  function readAssistant({ content, usage }: Fields): void {
    if (!Array.isArray(content)) return;
    facts.workedSinceResult = true;
    if (isRecord(usage)) {
      const cached = numberOf(usage.cache_creation_input_tokens) + numberOf(usage.cache_read_input_tokens);
      facts.ctxFinal = tokensOf(usage) + cached;
    }
    listeners.onReply();
    for (const block of recordsOf(content)) if (block.type === 'tool_use') listeners.onToolCall(block);
  }

  function readSystem(event: Fields): void {
    if (event.subtype === 'api_retry') listeners.onRetry(event);
    else if (event.subtype === 'thinking_tokens') listeners.onReply();
  }

  function readResult(event: Fields): void {
    const usage = recordOf(event.usage);
    facts.resultSeen = true;
    facts.workedSinceResult = false;
    facts.answerLost = false;
    facts.text = textOf(event.result);
    facts.tokens = tokensOf(usage);
    facts.inputTokens = Number.isFinite(usage.input_tokens) ? numberOf(usage.input_tokens) : null;
    if (event.is_error) facts.failure = { ...event, error: event.error || reasonsIn(event.errors) };
    else if (isLimitNoticeText(facts.text)) facts.failure = { result: facts.text };
    else if (resumed) facts.failure = undefined;
    listeners.onResult();
  }

  return {
    facts,

    read(event) {
      if (!event.type) return;
      const sid = textOf(event.session_id);
      if (sid && sid !== facts.sesion) {
        facts.sesion = sid;
        listeners.onSession(sid);
      }
      if (event.type === 'assistant') readAssistant(recordOf(event.message));
      else if (event.type === 'result') readResult(event);
      else if (event.type === 'system') readSystem(event);
      else if (event.type === 'rate_limit_event' && isRecord(event.rate_limit_info)) {
        listeners.onRateLimit(event.rate_limit_info);
      }
    },

    noteLostLine(head) {
      if (head.trimStart().startsWith('{') && !OTHER_EVENT.test(head)) facts.answerLost = true;
    },
  };
}
