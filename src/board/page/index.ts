export type { CardRuns, DoneLines } from './ports.ts';
