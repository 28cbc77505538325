export { createAuthBroker } from './auth/index.ts';
export type { WebDesk } from './desk/index.ts';
export { startWebGateway } from './host/index.ts';
export { OWNER_FILE, saveOwner } from './owner.ts';
export { webShell } from './shell.ts';
export { openDurableMap } from './stores/durable-map.ts';
export { createExecutions, type Executions } from './stores/executions.ts';
export { createGate } from './stores/gate.ts';
export { registerWorkerChannels } from './worker-channels.ts';
