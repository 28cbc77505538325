/*
 * Starts the main process in two steps: a small part fixes the run mode and gives Chromium a head
 * start, then the features are loaded and run.
 */
import { createRequire } from 'node:module';
import { messageOf } from '../../base/answer.ts';
import { logFaults } from '../../base/faults.ts';
import type * as Features from '../main.ts';
import { appendToErrorLog, traceOf } from './error-log.ts';
import { open, startBrowserEarly } from './opening.ts';
import { systemServices } from './services.ts';

async function start(): Promise<void> {
  const opening = open(systemServices(__dirname));
  const { services, runMode } = opening;
  const log = (line: string) => appendToErrorLog(services, runMode.profile, line);
  logFaults((trace) => log(`fault ${trace}`));
  // Comes before the `require` below, which blocks this thread while it reads the large script.
  await startBrowserEarly(opening);
  try {
    const { assemble, runMain }: typeof Features = createRequire(__filename)('./features.cjs');
    void runMain(assemble(opening), process);
  } catch (failure) {
    // The crash net comes with the features, and a message alone does not say where they broke.
    log(`uncaughtException ${traceOf(failure)}`);
    // Thrown on so that the handler below prints the message and exits with 1.
    throw failure;
  }
}

start().catch((refusal) => {
  console.error(messageOf(refusal));
  process.exit(1);
});
