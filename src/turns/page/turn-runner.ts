// The runner, as the rest of the page knows it: by panels.
import { type ChatPanel, hostOf, type Neighbours } from '../../conversations/page/index.ts';
import { hasWorkLeft } from '../runner/chat-state.ts';
import type { Parts } from '../runner/parts.ts';
import { outside } from './outside.ts';
import { addSteerBtn } from './steer-buttons.ts';

/** The runner itself, for features that start and stop turns of every kind of chat. There once `start` has run. */
export const runnerParts = (): Parts => outside.runner;

/**
 * Each arrow here reads `outside.runner` when it is called, not when this object is built, so the
 * module can load before `start` has filled it in. Apart from the two entries with `?.`, a call
 * made before that throws. `hostOf` turns the panel into the host that the runner's parts work
 * with; ids and histories are passed on as they are.
 */
export const turnRunner: Neighbours['turns'] = {
  start: (panel, options) => outside.runner.runs.start(hostOf(panel), options),
  sendMessage: (panel) => void outside.runner.queue.sendMessage(hostOf(panel)),
  markUserStopped: (panel) => outside.runner.stops.markUserStopped(hostOf(panel)),
  markUserStoppedDurably: (panel) => outside.runner.stops.markUserStoppedDurably(hostOf(panel)),
  isUserStopped: (panel) => outside.runner.stops.isUserStopped(hostOf(panel)),
  maybeResume: (panel) => outside.runner.resume.maybeResume(hostOf(panel)),
  resumeOpened: (panel) => outside.runner.resume.resumeOpened(hostOf(panel)),
  hasWorkLeft: (panel) => hasWorkLeft(hostOf(panel), outside.runner),
  leave: (panel, reason, options) => outside.runner.stops.leave(hostOf(panel), reason, options),
  // The runner's part wants a kind beside the id; through this entry it is 'chat', whatever the
  // caller has.
  mayGoOn: (convId) => outside.runner.newcomers.mayGoOn('chat', convId),
  hasLeftTurn: (convId) => outside.runner.leftTurns.isWaiting(convId),
  panelDrainOne: (panel) => void outside.runner.queue.panelDrainOne(hostOf(panel)),
  addSteerBtn,
  clearTokenWaitFor: (convIds) => outside.runner.limits.clearTokenWaitFor(convIds),
  resumeTokenWaiters: (force) => outside.runner.limits.resumeTokenWaiters(force),
  // The model rail asks before the runner is there.
  isModelExhausted: (id) => outside.runner?.limits.isModelExhausted(id) ?? false,
  // Before the runner exists this does nothing and gives undefined.
  unparkModel: (id) => outside.runner?.limits.unparkModel(id),
  resumableAfterError: (panel) => outside.runner.resume.resumableAfterError(hostOf(panel)),
  continueAfterError: (panel) => outside.runner.resume.continueAfterError(hostOf(panel)),
  // The runner answers with a number, and the page needs a yes or no: 0 becomes false, 2 becomes
  // true.
  respuestaDeTarjetaEnChat: (history) => outside.runner.resume.respuestaDeTarjetaEnChat(history) > 0,
  devuelveLoteViejo: (history, convId) => outside.runner.queue.devuelveLoteViejo(history, convId),
};

export const taskView: Neighbours['tasks'] = {
  taskWaitOnly: (panel) => outside.runner.tasks.taskWaitOnly(hostOf(panel)),
  taskCardIds: (...asked) => outside.runner.tasks.taskCardIds(...asked),
  taskUsersForTurn: (history) => outside.runner.tasks.taskUsersForTurn(history),
  // The runner takes messages here rather than a host, so the history is read anew at each call.
  sigueTieneMas: (panel: ChatPanel) => outside.runner.tasks.sigueTieneMas(hostOf(panel).history()),
};
