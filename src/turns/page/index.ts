export { loadLeftTurns, start } from './start.ts';
export { taskView, turnRunner } from './turn-runner.ts';
