// The messages that a direct turn begins with: the end of the history, with the page's context and the rules in it.
import { messageOf } from '../../../base/answer.ts';
import { lastRequest } from '../../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { withoutSentinels } from '../../language.ts';
import { capRecentMessages, contentOf, quoteOther, roomBeside } from '../../transcript.ts';
import { openTaskOf } from '../prompt/open-task.ts';
import type { Turn } from '../turn.ts';
import { textBlock } from './api.ts';
import type { DirectPorts } from './ports.ts';

const WINDOW = 240_000;

export interface ApiMessage {
  role: 'user' | 'assistant';
  /** A text, or a list of blocks. */
  content: string | unknown[];
}

type Citations = DirectPorts['citations'];

const paragraphs = (...texts: string[]) => texts.filter(Boolean).join('\n\n');

function append(message: ApiMessage | undefined, text: string): void {
  if (!message || !text) return;
  const { content } = message;
  message.content = Array.isArray(content) ? [...content, textBlock(text)] : `${content}\n\n${text}`;
}

function withoutCitations(citations: Citations, ctx: string, messages: Turn['messages']): string {
  try {
    return citations.sinNotas(ctx, messages);
  } catch (failure) {
    console.error(`notas-oauth: ${messageOf(failure).slice(0, 200)}`);
    return ctx;
  }
}

function placeContext(window: ApiMessage[], request: ApiMessage | undefined, turn: Turn, citations: Citations): void {
  const { messages, ctx = '', ctxTail } = turn;
  const rules = withoutSentinels(ctxTail);
  if (request) {
    append(request, paragraphs(ctx, rules));
    return;
  }

  // What the request cited means nothing to a model that is not shown the request.
  const shorter = withoutCitations(citations, ctx, messages);
  const addition = paragraphs(shorter, rules);
  const fromUser = window.filter(({ role }) => role === 'user');
  const plain = fromUser.findLast(({ content }) => typeof content === 'string');
  if (plain || shorter === ctx) append(plain, addition);
  else if (fromUser.length > 0) append(fromUser.at(-1), addition);
  else window.push({ role: 'user', content: addition });
}

/** The turn's open task, and the newest messages that fit beside it. */
function shownOf(turn: Turn): ChatMessage[] {
  const openTask = openTaskOf(turn);
  const recent = capRecentMessages(turn.messages, roomBeside(openTask, turn.messages, WINDOW));
  return [...openTask.filter((message) => !recent.includes(message)), ...recent];
}

export function openingConversation(turn: Turn, citations: Citations): ApiMessage[] {
  const shown = shownOf(turn);
  const window = shown.map((message): ApiMessage => {
    if (message._shared) return { role: 'user', content: quoteOther(message) };
    const role = message.role === 'user' ? 'user' : 'assistant';
    return { role, content: Array.isArray(message.content) ? message.content : contentOf(message) };
  });
  const asked = lastRequest(turn.messages);
  placeContext(window, asked && window[shown.indexOf(asked)], turn, citations);
  // The API refuses a message that says nothing, so one of them would fail every later turn of its chat.
  return window.filter(({ content }) => (Array.isArray(content) ? content : content.trim()).length > 0);
}
