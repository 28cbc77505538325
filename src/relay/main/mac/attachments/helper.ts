import { attemptAsync } from '../../../../base/answer.ts';
import { outputOf } from '../../../../base/main/output.ts';
import type { Services } from '../../../../base/main/services.ts';
import { ayudanteArgs, PYTHON, printedCode } from '../../files/python.ts';

const PRINTED_MAX = 200;

/**
 * One step of the helper program, without blocking the main loop. The descriptors become those of the program, from 3
 * on. Answers the error's code, if any; after "EIO" the step may have been done all the same. Settles only when the
 * program is gone and can do nothing any more.
 */
export async function ayudanteAsync(
  { clock, spawn }: Pick<Services, 'clock' | 'spawn'>,
  descriptors: number[],
  step: string[],
  timeoutMs: number,
): Promise<string | undefined> {
  const child = spawn(PYTHON, ayudanteArgs(step), { env: {}, stdio: ['ignore', 'pipe', 'ignore', ...descriptors] });
  const gone = new Promise((resolve) => child.once('close', resolve));
  const output = await attemptAsync(() => outputOf(clock, child, { timeoutMs, max: PRINTED_MAX }));
  if (child.pid) await gone;
  return output?.code === 0 ? printedCode(output.stdout.text) : 'EIO';
}
