import { attempt } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { statusOf } from '../../../base/main/status.ts';
import { PRIVATE } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';

const KEPT_MAX = 4 * MiB;

/** Adds to the file whatever it is given. The file is looked at only once, before the first text. */
export function createServerLog(fs: FileSystem, file: string): (text: string) => void {
  let fd: number | undefined;

  function open(): number {
    attempt(() => {
      if ((statusOf(fs, file)?.size ?? 0) > KEPT_MAX) fs.renameSync(file, `${file}.1`);
    });
    return fs.openSync(file, 'a', PRIVATE);
  }

  return (text) =>
    void attempt(() => {
      fd ??= open();
      fs.appendFileSync(fd, text);
    });
}
