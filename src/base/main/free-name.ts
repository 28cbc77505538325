import { join } from 'node:path';
import { attemptAsync } from '../answer.ts';
import type { Services } from './services.ts';

/** The wished name without dots in front, which would hide it, or the first with a number that is free in the folder. */
export async function freeName({ fs }: Pick<Services, 'fs'>, folder: string, wished: string): Promise<string> {
  const plain = wished.replace(/^\.+|[/\0]/g, '').trim();
  let name = plain;
  const isTaken = () => attemptAsync(() => fs.promises.lstat(join(folder, name)));
  for (let number = 2; name && (await isTaken()); number++) name = `${plain} ${number}`;
  return name;
}
