import type { Directive } from '../reply-outcome.ts';
import { encodedDirective, fieldsOf, saidIn } from './order.ts';
import type { AgentWorld } from './world.ts';

const TITLE_MAX = 80;

export const renameChat = (world: AgentWorld): Directive =>
  encodedDirective({
    name: 'rename_chat',
    read: (text) => saidIn(fieldsOf(text).title)?.slice(0, TITLE_MAX),
    carryOut: (title, { host }) =>
      world.renameChat(host, title)
        ? `renamed chat to “${title}”`
        : '⚠ rename_chat: this chat has no name of its own yet',
  });
