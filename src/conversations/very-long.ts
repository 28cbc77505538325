import type { ChatMessage } from './records.ts';

/**
 * Every save compares the whole chat with what the store has. With so many messages, doing it more than once in one go
 * keeps the page still for longer than a user overlooks.
 */
export const isVeryLong = (history: readonly ChatMessage[]) => history.length > 5000;
