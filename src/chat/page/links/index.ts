export { startLinks } from './listeners.ts';
