import type { PageContext } from '../../bridge/page/index.ts';
import { renderNonNeg, startCards, startEditor } from '../../rules/page/index.ts';
import { $ } from '../../ui/page/index.ts';
import { renderPromptsList } from './list.ts';
import { outside } from './outside.ts';

export function start(context: PageContext): void {
  Object.assign(outside, context);
  startCards($('zuvPrompts'));
  startEditor();
  // A workspace gets its prompt a moment after it has joined.
  context.api.onDashChanged(() => {
    if ($('zuvPromptsList').checkVisibility()) void renderPromptsList();
  });
}

/** Draws the user's rules, and the prompts of every scope. */
export function renderPromptsView(): void {
  renderNonNeg();
  void renderPromptsList();
}
