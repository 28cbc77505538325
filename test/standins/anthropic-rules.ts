// What the Messages API demands of a request's body.
import { type Fields, isRecord, recordOf, recordsOf, textOf } from '../../src/base/json.ts';

export const OAUTH_OPENING = "You are Claude Code, Anthropic's official CLI for Claude.";

/** A request as a sound one looks. */
export interface MessagesRequest {
  model: string;
  max_tokens: number;
  output_config?: { effort: string };
  system: { type: string; text: string }[];
  messages: { role: string; content: string | Fields[] }[];
  tools?: { name: string; description: string; input_schema: { properties: Fields; required: string[] } }[];
}

const FIELDS = ['model', 'max_tokens', 'output_config', 'system', 'messages', 'tools'];
const EFFORTS: unknown[] = [undefined, 'low', 'medium', 'high', 'xhigh', 'max'];

export const blocksOf = (content: unknown): Fields[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : recordsOf(content);

function* extraFields(record: object, known: string[], at = ''): Generator<string> {
  for (const key of Object.keys(record)) if (!known.includes(key)) yield `${at}${key}: Extra inputs are not permitted`;
}

function holdsHalfACharacter(value: unknown): boolean {
  if (typeof value === 'string') return /\p{Surrogate}/u.test(value);
  return typeof value === 'object' && value !== null && Object.values(value).some(holdsHalfACharacter);
}

function* blockFaults(blocks: Fields[], at: string): Generator<string> {
  if (blocks.length === 0) yield `${at}: all messages must have non-empty content`;
  for (const { type, text, input, content = '' } of blocks) {
    if (type === 'text' && !textOf(text).trim()) yield `${at}: text content blocks must contain non-whitespace text`;
    if (type === 'tool_use' && !isRecord(input)) yield `${at}: tool_use.input: Input should be a valid dictionary`;
    if (type === 'tool_result' && typeof content !== 'string' && !Array.isArray(content)) {
      yield `${at}: tool_result.content: Input should be a valid string or list`;
    }
  }
}

/** Like the real one, it takes any order of roles: the assistant may speak first, and either side twice. */
function* messageFaults(messages: Fields[]): Generator<string> {
  if (messages.length === 0) yield 'messages: at least one message is required';
  let asked: unknown[] = [];
  for (const [index, message] of messages.entries()) {
    const at = `messages.${index}`;
    const blocks = blocksOf(message.content);
    yield* extraFields(message, ['role', 'content'], `${at}.`);
    if (message.role !== 'user' && message.role !== 'assistant') yield `${at}.role: must be "user" or "assistant"`;
    yield* blockFaults(blocks, at);

    const answered = blocks.filter(({ type }) => type === 'tool_result').map(({ tool_use_id }) => tool_use_id);
    const leading = message.role === 'user' ? blocks.slice(0, asked.length).map(({ tool_use_id }) => tool_use_id) : [];
    if (asked.some((id) => !leading.includes(id))) {
      yield `${at}: tool_use ids were found without tool_result blocks immediately after`;
    }
    if (answered.length > asked.length) yield `${at}: unexpected tool_use_id found in tool_result blocks`;
    asked = blocks.filter(({ type }) => type === 'tool_use').map(({ id }) => id);
  }
  if (asked.length > 0) yield 'messages: tool_use ids were found without tool_result blocks immediately after';
}

function* toolFaults(tools: Fields[]): Generator<string> {
  if (new Set(tools.map(({ name }) => name)).size < tools.length) yield 'tools: Tool names must be unique.';
  for (const [index, tool] of tools.entries()) {
    yield* extraFields(tool, ['name', 'description', 'input_schema'], `tools.${index}.`);
    if (!/^[\w-]{1,64}$/.test(textOf(tool.name))) yield `tools.${index}.name: String should match the pattern`;
    if (recordOf(tool.input_schema).type !== 'object') yield `tools.${index}.input_schema.type: must be "object"`;
  }
}

function* faultsOf(body: MessagesRequest): Generator<string> {
  if (holdsHalfACharacter(body)) yield 'The request body is not valid JSON: no low surrogate in string';
  yield* extraFields(body, FIELDS);
  if (!textOf(body.model).startsWith('claude')) yield `model: ${body.model}`;
  if (!Number.isInteger(body.max_tokens) || body.max_tokens < 1) yield 'max_tokens: Field required';
  if (!EFFORTS.includes(body.output_config?.effort)) yield 'output_config.effort: Input is not a known level';
  yield* blockFaults(blocksOf(body.system), 'system');
  yield* messageFaults(recordsOf(body.messages));
  yield* toolFaults(recordsOf(body.tools));
}

/** Why the request is refused; undefined for a sound one. */
export const faultOf = (body: MessagesRequest): string | undefined => faultsOf(body).next().value;
