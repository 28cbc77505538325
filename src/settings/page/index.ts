export * from './keys/index.ts';
export { start } from './start.ts';
export * from './subtasks/index.ts';
export * from './window/index.ts';
