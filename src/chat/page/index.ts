export * from './composer/index.ts';
export * from './dictation/index.ts';
export * from './done-lines/index.ts';
export * from './find/index.ts';
export * from './keys/index.ts';
export * from './messages/index.ts';
export { start } from './start.ts';
export * from './status/index.ts';
export { chatView } from './view.ts';
