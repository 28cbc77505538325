export { buildKanbanContext, cardDirectives } from './directives.ts';
export { outside as cardsOutside } from './outside.ts';
export { cardLines, cardsAtWork, start } from './start.ts';
