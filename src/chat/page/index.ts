export * from './composer/index.ts';
export * from './messages/index.ts';
export { start } from './start.ts';
export * from './status/index.ts';
export { chatView } from './view.ts';
