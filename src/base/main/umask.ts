import type { Services } from './services.ts';

const OTHERS_WRITE = 0o002;
const GROUP_WRITES = 0o020;

/**
 * Keeps others from changing what this process makes from now on: they would write the user's agents' instructions. A
 * session that only lets a group write stays as it is, for that is how a team shares its projects. Answers the starter
 * for programs, which always keep the umask of the session.
 */
export function keepOthersOut(spawn: Services['spawn']): Services['spawn'] {
  const own = OTHERS_WRITE | GROUP_WRITES;
  const ofSession = process.umask(own);
  if (ofSession & OTHERS_WRITE) {
    process.umask(ofSession);
    return spawn;
  }
  process.umask(ofSession | own);
  const spawnAsBefore = (...args: Parameters<typeof spawn>) => {
    process.umask(ofSession);
    try {
      return spawn(...args);
    } finally {
      process.umask(ofSession | own);
    }
  };
  return spawnAsBefore as typeof spawn;
}
