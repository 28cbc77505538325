import { dirname, join } from 'node:path';
import { readHeadUtf8 } from '../../base/main/read.ts';
import { PRIVATE_FOLDER, writeFileWhole } from '../../base/main/write.ts';
import { shellWord } from '../../base/paths.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { subscriptionsFolder } from './turn-scope.ts';

/**
 * Puts a script in the place of `claude`, for a search path, and answers its folder. It stays: what an agent leaves
 * running may ask for `claude` long after the turn.
 */
export function placeClaude(context: MainContext, name: string, script: string): string {
  const folder = join(subscriptionsFolder(context.profile), name);
  placeScript(context, join(folder, 'claude'), script);
  return folder;
}

/**
 * Ends such a script with the real program. That may be a script of the user's own, which looks for the next `claude` on
 * the search path: with this folder still on it, the two would start each other without end.
 */
export const startReal = (program: string) => `PATH=:$PATH:
while [ "$PATH" != "\${PATH#*:"\${0%/*}":}" ]; do
  PATH=\${PATH%%:"\${0%/*}":*}:\${PATH#*:"\${0%/*}":}
done
PATH=\${PATH#:}
PATH=\${PATH%:}
exec ${shellWord(program)} "$@"
`;

export function placeScript({ services: { fs } }: MainContext, file: string, script: string): void {
  if (readHeadUtf8(fs, file) !== script) writeFileWhole(fs, file, script, PRIVATE_FOLDER);
}

/** Whether a folder is one of these, of whatever profile. */
export const holdsPlacedClaude = (folder: string): boolean =>
  dirname(folder) === subscriptionsFolder(dirname(dirname(folder)));
