// The loop agent's chat, beside the list of loops.
import type { ChatPanel } from '../../../conversations/page/index.ts';

/** Filled at the start. */
export const loopPanel = {} as ChatPanel;

export function report(_line: string): void {}

export function startLoopChat(): void {}
