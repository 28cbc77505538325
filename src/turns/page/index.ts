export { sendMessage, startTurn } from './plain-road.ts';
export { panelRunFolder } from './run-folder.ts';
export { start } from './start.ts';
export { dropPersistedQueues, savePanelQueues, storedQueueOf } from './stored-queues.ts';
export { killTurnsForConvs } from './teardown.ts';
