import { createProcesses } from '../../src/agents/main/processes/index.ts';
import type { CrashAct } from '../crash.ts';

/** Each process prints its id: the leader, one of its group that ignores TERM, and a polite one that has left the group. */
const FAMILY = `
  sh -c 'trap "" TERM; echo "stubborn $$"; exec sleep 600' &
  setsid sh -c 'echo "stray $$"; exec sleep 600' &
  echo "leader $$"; wait`;

/** Two agents at work, until somebody kills this process. */
export const work: CrashAct = (context) => {
  const { spawn } = createProcesses(context, { entornoFinalCompat: (env) => env });
  for (const name of ['first', 'second']) {
    spawn('sh', ['-c', FAMILY.replaceAll('echo "', `echo "${name} `)], {
      detached: true,
      stdio: ['ignore', 'inherit', 'ignore'],
    });
  }
  console.log('working');
  return new Promise(() => {});
};
