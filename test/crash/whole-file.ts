/*
 * Three ways to put the same text into the file `note`: through `writeFileWhole`, by writing into
 * the file itself, and by writing with a copy to fall back on.
 */
import { join } from 'node:path';
import { writeFileWhole } from '../../src/base/main/write.ts';
import type { CrashAct } from '../crash.ts';

export const replaceFile: CrashAct = ({ services, world }, arm) => {
  arm();
  writeFileWhole(services.fs, join(world.home, 'note'), 'the new text');
  return true;
};

export const replaceInPlace: CrashAct = async ({ services, world }, arm) => {
  arm();
  // The flag `w` empties the file at once. Until `writev` has written, the note holds neither the
  // old text nor the new.
  const handle = await services.fs.promises.open(join(world.home, 'note'), 'w');
  await handle.writev([Buffer.from('the new text')]);
  await handle.close();
  return true;
};

/** A failed write is taken back, which a killed process cannot do. */
export const replaceOrTakeBack: CrashAct = ({ services: { fs }, world }, arm) => {
  const note = join(world.home, 'note');
  arm();
  // The copy has to be there before the write begins, because the `catch` renames it over the
  // note. After a successful write it stays beside the note.
  fs.copyFileSync(note, `${note}.old`);
  try {
    fs.writeFileSync(note, 'the new text');
    return true;
  } catch {
    fs.renameSync(`${note}.old`, note);
    return false;
  }
};
