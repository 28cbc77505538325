export { addCardDirective } from './add.ts';
export { kanbanContext } from './context.ts';
