/*
 * Starts the skills page and passes on what other pages use of it.
 */
import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import { outside } from './outside.ts';
import { startSkillsView } from './view/index.ts';

export { skillDirectives } from './directives.ts';
export { renderSkillsView } from './view/index.ts';

export function start(context: PageContext, { share }: Pick<Neighbours, 'share'>): void {
  // Must come first: `startSkillsView` subscribes through `outside.api` at once.
  Object.assign(outside, context, { share });
  startSkillsView();
}
