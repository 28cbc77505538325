import { buildTestKit, type Kit } from '../test/kit.ts';
import { exitOnSignals } from './process.ts';

/** A test kit that is removed when this process ends, also by Ctrl+C. */
export function openTestKit(chromium: string): Promise<Kit> {
  exitOnSignals();
  // Some tests are about who may write where.
  process.umask(0o022);
  return buildTestKit(chromium);
}
