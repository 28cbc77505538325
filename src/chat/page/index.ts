export { chatView } from './view.ts';
