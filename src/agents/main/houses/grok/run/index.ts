export { createGrokExec } from './exec.ts';
export { createGrokRun } from './turn.ts';
