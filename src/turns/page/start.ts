import type { PageContext } from '../../bridge/page/index.ts';
import { createRunner } from '../runner/index.ts';
import { startContext } from './context.ts';
import { outside, type Ports } from './outside.ts';
import { startRunApproval } from './run-approval.ts';
import { runnerPorts } from './runner-ports.ts';

export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  outside.runner = createRunner(runnerPorts());
  const { failures, limits, watches } = outside.runner;
  for (const part of [failures, limits, watches]) part.start();
  startRunApproval(context);
  startContext();
}

/** The turns that an earlier page left. Comes before the first chat is opened. */
export function loadLeftTurns(): Promise<void> {
  // That page may have gone while the tray said that agents work.
  outside.api.setBusy(false);
  return outside.runner.leftTurns.load();
}
