// Everybody on this computer can read arguments, and what the user tells his agents is nobody else's business.
import { join } from 'node:path';
import { turnsFolder } from '../../../accounts/main/turn-scope.ts';
import { attempt } from '../../../base/answer.ts';
import { randomHex } from '../../../base/ids.ts';
import { PRIVATE, PRIVATE_FOLDER } from '../../../base/main/write.ts';
import type { MainContext } from '../../../bridge/main/context.ts';

export interface InstructionsFile {
  path: string;
  remove(): void;
}

/**
 * Writes a file for each run, so that none can start by what another has just written. Nothing when it cannot be
 * written. What a crash leaves goes with the turns' folders.
 */
export function writeInstructions(
  { services: { fs }, profile }: MainContext,
  text: string,
): InstructionsFile | undefined {
  const folder = turnsFolder(profile);
  const path = join(folder, `instrucciones-${randomHex(8)}.txt`);
  const remove = () => void attempt(() => fs.rmSync(path, { force: true }));
  const file = attempt(() => {
    fs.mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER });
    fs.writeFileSync(path, text, { flag: 'wx', mode: PRIVATE });
    return { path, remove };
  });
  if (!file) remove();
  return file;
}
