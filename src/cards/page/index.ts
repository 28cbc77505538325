export { buildKanbanContext, cardOrders } from './orders.ts';
export { outside as cardsOutside } from './outside.ts';
export { cardLines, cardReviews, start } from './start.ts';
