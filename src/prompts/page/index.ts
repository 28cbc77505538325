import type { PageContext } from '../../bridge/page/index.ts';
import { outside } from './outside.ts';

export function start(context: PageContext): void {
  Object.assign(outside, context);
}

/** The user's rules, and the prompts of every scope. */
export function renderPromptsView(): void {}
