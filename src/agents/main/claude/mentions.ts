// The files that `claude` reads because its prompt names them. No event tells of that.
import { join, resolve } from 'node:path';
import { readHeadUtf8 } from '../../../base/main/read.ts';
import type { Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { MENTION } from '../../mentions.ts';

/** More than `claude` gives of one. */
const READ_MAX = MiB;
/** The lines that are meant, or what ends the sentence. */
const BEHIND_NAME = /#.*$|(?<![^\p{L}\p{N}_])[^\p{L}\p{N}_]+$/su;

/** What the files hold that the prompt names. */
export function mentionedTexts({ fs, folders }: Services, prompt: string, folder: string): string[] {
  const written = Array.from(prompt.matchAll(MENTION), ([, quoted, plain = '']) => quoted ?? plain);
  const names = new Set(written.map((name) => name.replace(BEHIND_NAME, '')));
  return Array.from(names, (name) => {
    const file = name.startsWith('~/') ? join(folders.home, name.slice(2)) : resolve(folder, name);
    return readHeadUtf8(fs, file, READ_MAX);
  });
}
