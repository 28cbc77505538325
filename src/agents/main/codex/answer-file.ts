// The CLI writes its final answer into a file of the temporary folder, which every user of the computer shares.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { randomHex } from '../../../base/ids.ts';
import { readFileBounded, readTailUtf8 } from '../../../base/main/read.ts';
import type { Services } from '../../../base/main/services.ts';
import { PRIVATE } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';

const ANSWER_MAX = 48 * MiB;

export interface AnswerFile {
  path: string;
  /** The answer, or the end of one that is too long; empty when there is none. */
  read(): string;
  /** Removes the file. Only after the CLI's exit: it would write it anew, for everyone to read. Never fails. */
  remove(): void;
}

/** Makes the file before the CLI does, so that it is private and no link can wait under its name. May throw. */
export function createAnswerFile({ fs, folders }: Pick<Services, 'fs' | 'folders'>): AnswerFile {
  const path = join(folders.temp, `zuv-codex-${process.pid}-${randomHex(8)}.txt`);
  fs.closeSync(fs.openSync(path, 'wx', PRIVATE));
  return {
    path,
    read() {
      // An agent that empties the temporary folder frees the name for anyone.
      const status = attempt(() => fs.lstatSync(path));
      if (!status?.isFile() || status.uid !== (process.geteuid?.() ?? status.uid)) return '';
      const whole = readFileBounded(fs, path, ANSWER_MAX);
      if (whole.ok) return whole.text;
      return whole.reason === 'too-big' ? readTailUtf8(fs, path, ANSWER_MAX) : '';
    },
    remove: () => void attempt(() => fs.unlinkSync(path)),
  };
}
