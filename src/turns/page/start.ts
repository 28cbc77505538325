import type { PageContext } from '../../bridge/page/index.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import { createRunner } from '../runner/index.ts';
import { startContext } from './context.ts';
import { outside, type Ports } from './outside.ts';
import { startRunApproval } from './run-approval.ts';
import { runnerPorts } from './runner-ports.ts';

/** How long after the start the patterns are built, apart from what else follows it. */
const AFTER_START = 1500;

export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  outside.runner = createRunner(runnerPorts());
  const { failures, limits, newcomers, watches } = outside.runner;
  for (const part of [failures, limits, newcomers, watches]) part.start();
  startRunApproval(context);
  startContext();
  // Building the patterns for a task that counts its units would keep the page still at the first Enter.
  context.clock.after(AFTER_START, () => PLAN_LARGO.objetivoContable('Revisa 300 fichas'));
}

/** Loads the turns that an earlier page left. Comes before the first chat is opened. */
export function loadLeftTurns(): Promise<void> {
  // That page may have gone while the tray said that agents work.
  outside.api.setBusy(false);
  return outside.runner.leftTurns.load();
}
