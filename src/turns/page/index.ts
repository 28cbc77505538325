export { sendMessage, startTurn } from './plain-road.ts';
export { start } from './start.ts';
