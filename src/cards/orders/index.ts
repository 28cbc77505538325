export { addOrder } from './add.ts';
export { kanbanContext } from './context.ts';
