export * from './done-lines/index.ts';
export { start } from './start.ts';
