// An Anthropic Messages request as a Chat Completions request. What is not named here does not travel.
import { type Fields, isRecord, recordOf, recordsOf, textOf } from '../../../../../base/json.ts';
import { ID } from '../../compat/houses.ts';

/** The most output tokens that Qwen accepts. */
const TOPE = 32_768;
const MOST_STOPS = 4;
const BASE64 = /^[A-Za-z0-9+/=\s]*$/;
const IMAGE_TYPE = /^image\/[a-z0-9.+-]{1,40}$/i;
const NO_IMAGE = '[image omitted]';
const NO_DOCUMENT = '[document omitted]';

interface ImagePart {
  type: 'image_url';
  image_url: { url: string };
}
type Part = ImagePart | { type: 'text'; text: string };

const textPart = (text: string): Part => ({ type: 'text', text });

/** An embedded image for Qwen. Never a link: it is handed no address to fetch. */
function imagen({ source }: Fields): ImagePart | undefined {
  const { type, data, media_type } = recordOf(source);
  const isEmbedded = type === 'base64' && typeof data === 'string' && BASE64.test(data);
  if (!isEmbedded || typeof media_type !== 'string' || !IMAGE_TYPE.test(media_type)) return undefined;
  return { type: 'image_url', image_url: { url: `data:${media_type};base64,${data}` } };
}

function textOfBlock(block: Fields): string {
  if (block.type === 'text') return textOf(block.text);
  if (block.type === 'image') return imagen(block) ? '[image: attached in the next message]' : NO_IMAGE;
  return block.type === 'document' ? NO_DOCUMENT : '';
}

function textoDe(content: unknown): string {
  if (typeof content === 'string') return content;
  return recordsOf(content).map(textOfBlock).filter(Boolean).join('\n');
}

function fromAssistant(blocks: Fields[]): Fields[] {
  const text = blocks.map((block) => (block.type === 'text' ? textOf(block.text) : '')).join('');
  const tool_calls = blocks
    .filter(({ type }) => type === 'tool_use')
    .map(({ id, name, input }) => ({
      id: textOf(id),
      type: 'function',
      function: { name, arguments: JSON.stringify(isRecord(input) ? input : {}) },
    }));
  if (tool_calls.length === 0) return [{ role: 'assistant', content: text }];
  return [{ role: 'assistant', content: text || null, tool_calls }];
}

function toolMessage({ tool_use_id, is_error, content }: Fields): Fields {
  const text = textoDe(content) || (is_error ? 'tool failed' : '(no output)');
  return { role: 'tool', tool_call_id: textOf(tool_use_id), content: is_error ? `Error: ${text}` : text };
}

function partOf(block: Fields): Part | undefined {
  if (block.type === 'text') return textOf(block.text) ? textPart(textOf(block.text)) : undefined;
  if (block.type === 'image') return imagen(block) ?? textPart(NO_IMAGE);
  return block.type === 'document' ? textPart(NO_DOCUMENT) : undefined;
}

/** The messages of a user's blocks. The results of the tools come first: they must follow the calls at once. */
function fromUser(blocks: Fields[]): Fields[] {
  const results = blocks.filter(({ type }) => type === 'tool_result');
  const images = results.flatMap(({ content }) => recordsOf(content)).filter(({ type }) => type === 'image');
  const others = blocks.filter(({ type }) => type !== 'tool_result');
  const parts = [...images.map(imagen), ...others.map(partOf)].filter((part) => part !== undefined);
  const texts = parts.flatMap((part) => (part.type === 'text' ? [part.text] : []));
  const content = texts.length === parts.length ? texts.join('\n') : parts;
  return [...results.map(toolMessage), ...(parts.length > 0 ? [{ role: 'user', content }] : [])];
}

/**
 * A text of the CLI's own, in the user's name. The CLI tells in the middle of a conversation where it works, and with
 * what. Qwen takes a system message only as the first, so that text comes from the user, in the mark that the CLI
 * itself puts around its own words there.
 */
function reminder(text: string): Fields[] {
  return text ? [{ role: 'user', content: `<system-reminder>\n${text}\n</system-reminder>` }] : [];
}

function messagesOf({ role, content }: Fields): Fields[] {
  if (role === 'system') return reminder(textoDe(content));
  if (role !== 'user' && role !== 'assistant') return [];
  if (typeof content === 'string') return [{ role, content }];
  return role === 'user' ? fromUser(recordsOf(content)) : fromAssistant(recordsOf(content));
}

function toolsOf(tools: unknown): Fields[] {
  return recordsOf(tools).flatMap(({ type = 'custom', name, description, input_schema }) =>
    type === 'custom' && typeof name === 'string' && isRecord(input_schema)
      ? [{ type: 'function', function: { name, description: textOf(description), parameters: input_schema } }]
      : [],
  );
}

function toolChoice(choice: unknown): unknown {
  const { type, name } = recordOf(choice);
  if (type === 'any') return 'required';
  if (type === 'tool' && name) return { type: 'function', function: { name } };
  return type === 'none' ? 'none' : undefined;
}

/**
 * Translates a request. `ligero` stands in for a Claude model, which the CLI may name for calls in the background.
 * Throws when the request names no model.
 */
export function aOpenAI(body: Fields, ligero: string): Fields {
  const model = textOf(body.model);
  if (!ID.test(model)) throw new Error('model id inválido');
  const system = textoDe(body.system);
  const { max_tokens, temperature, top_p, stop_sequences } = body;
  const tools = toolsOf(body.tools);
  const request: Fields = {
    model: /^claude-/i.test(model) ? ligero : model,
    messages: [
      ...(system ? [{ role: 'system', content: system }] : []),
      ...recordsOf(body.messages).flatMap(messagesOf),
    ],
  };
  if (Number.isFinite(max_tokens) && Number(max_tokens) > 0) {
    request.max_tokens = Math.min(TOPE, Math.trunc(Number(max_tokens)));
  }
  if (Number.isFinite(temperature)) request.temperature = temperature;
  if (Number.isFinite(top_p)) request.top_p = top_p;
  if (Array.isArray(stop_sequences) && stop_sequences.length > 0) {
    request.stop = stop_sequences.slice(0, MOST_STOPS).map(String);
  }
  if (tools.length > 0) {
    request.tools = tools;
    const choice = toolChoice(body.tool_choice);
    if (choice) request.tool_choice = choice;
  }
  if (body.stream === true) Object.assign(request, { stream: true, stream_options: { include_usage: true } });
  return request;
}
