export { addOrder, type OrderPorts } from './add.ts';
export { kanbanContext } from './context.ts';
