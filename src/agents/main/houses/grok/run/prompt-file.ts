// A turn's prompt goes to the CLI through an open file: it may be longer than an argument, and nobody else reads it.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { attempt, attemptAsync } from '../../../../../base/answer.ts';
import { sha256Hex } from '../../../../../base/main/hash.ts';
import type { FileSystem } from '../../../../../base/main/services.ts';
import { checkedRegularFile } from '../binary/checked-file.ts';
import { descriptorSha256 } from '../binary/digest.ts';
import type { GrokHome, PrivateFiles } from '../parts.ts';

const PREFIX = 'prompt-';

export interface PromptFile {
  /** Open for reading. Rejects when the file is no longer what was written. */
  open(): Promise<number>;
  remove(): void;
}

export function createPromptFiles(fs: FileSystem, { tmpDir }: GrokHome, files: PrivateFiles) {
  let isSwept = false;

  /** Removes the prompts that a crash leaves behind. */
  function sweepOnce(): void {
    if (isSwept) return;
    isSwept = true;
    const left = fs.readdirSync(tmpDir).filter((name) => name.replace(/^\./, '').startsWith(PREFIX));
    for (const name of left) attempt(() => fs.rmSync(join(tmpDir, name), { force: true }));
  }

  return function writePrompt(prompt: string): PromptFile {
    files._privateDir(tmpDir);
    sweepOnce();
    const file = join(tmpDir, `${PREFIX}${randomUUID()}.txt`);
    files._writePrivateFile(file, prompt);
    let fd: number | undefined;
    return {
      async open() {
        const opened = attempt(() => checkedRegularFile(fs, file, Number.POSITIVE_INFINITY, { privateMode: true }));
        fd = opened?.fd;
        const digest = opened && (await attemptAsync(() => descriptorSha256(fs, opened.fd, opened.opened)));
        if (fd === undefined || digest !== sha256Hex(prompt))
          throw new Error('Grok prompt descriptor failed safety validation');
        return fd;
      },
      remove() {
        if (fd !== undefined) fs.closeSync(fd);
        attempt(() => fs.rmSync(file, { force: true }));
      },
    };
  };
}
