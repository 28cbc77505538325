export { buildKanbanContext, cardDirectives } from './orders.ts';
export { outside as cardsOutside } from './outside.ts';
export { cardLines, cardsAtWork, start } from './start.ts';
