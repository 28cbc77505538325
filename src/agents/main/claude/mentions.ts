// The files that `claude` reads because its prompt names them. No event tells of that.
import { join, resolve } from 'node:path';
import { readHeadUtf8 } from '../../../base/main/read.ts';
import type { Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { MENTION } from '../../mentions.ts';

/** The most that is read of a file: more than `claude` gives of one. */
const READ_MAX = MiB;
/**
 * Finds what stands behind a name: the sentence may go on there. Without quotes, `claude` takes no name to end with
 * anything but an ASCII letter or digit.
 */
const BEHIND_NAME = /(?<!\W)\W+$/;
const LINES_MEANT = /#.*$/s;

/** What the files hold that the prompt names. */
export function mentionedTexts({ fs, folders }: Services, prompt: string, folder: string): string[] {
  const written = Array.from(
    prompt.matchAll(MENTION),
    ([, quoted, plain = '']) => quoted ?? plain.replace(BEHIND_NAME, ''),
  );
  const names = new Set(written.map((name) => name.replace(LINES_MEANT, '')));
  return Array.from(names, (name) => {
    const file = name.startsWith('~/') ? join(folders.home, name.slice(2)) : resolve(folder, name);
    return readHeadUtf8(fs, file, READ_MAX);
  });
}
