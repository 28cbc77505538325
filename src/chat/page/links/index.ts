export { startLinks } from './listeners.ts';
export { openLocalLink } from './local-links.ts';
