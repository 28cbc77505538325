export { agentOrders } from './agents/index.ts';
export { turnContext } from './context.ts';
export { loadLeftTurns, start } from './start.ts';
export { taskView, turnRunner } from './turn-runner.ts';
