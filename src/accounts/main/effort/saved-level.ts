// The level that the owner saved. Every turn asks for it, so the file is read again only when it has changed.
import { attempt } from '../../../base/answer.ts';
import { parseJson, recordOf } from '../../../base/json.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { changeMarkOf } from '../../../base/main/status.ts';
import { KiB } from '../../../base/sizes.ts';
import { type EffortLevel, ESFUERZO_FIJO, NIVELES_MAC3 } from '../../effort-levels.ts';

export type LevelListener = (level: EffortLevel) => void;

const FILE_CAP = 4 * KiB;

/** Reads the level. Judged by the descriptor, since a link or a FIFO may have taken the name meanwhile. */
function readLevel(fs: FileSystem, file: string): EffortLevel | undefined {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = fs.constants;
  const fd = fs.openSync(file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  try {
    const status = fs.fstatSync(fd);
    if (!status.isFile() || status.size > FILE_CAP) return undefined;
    const bytes = Buffer.alloc(status.size);
    const text = bytes.toString('utf8', 0, fs.readSync(fd, bytes, 0, bytes.length, 0));
    const { level } = recordOf(parseJson(text));
    return NIVELES_MAC3.find((known) => known === level);
  } finally {
    fs.closeSync(fd);
  }
}

export function createSavedLevel(fs: FileSystem, levelFile: () => string) {
  const listeners: LevelListener[] = [];
  let identity = '';
  let level = ESFUERZO_FIJO;
  let notifying = false;
  let untold = false;

  /** Tells the listeners. A change that one of them notices is told in a pass of its own, after this one. */
  function notify(): void {
    untold = true;
    if (notifying) return;
    notifying = true;
    while (untold) {
      untold = false;
      for (const listener of listeners) attempt(() => listener(level));
    }
    notifying = false;
  }

  function esfuerzoGuardado(): EffortLevel {
    const file = levelFile();
    const status = attempt(() => fs.lstatSync(file, { throwIfNoEntry: false }));
    const seen = status ? `${file}|${changeMarkOf(status)}` : '';
    if (seen === identity) return level;
    const previous = level;
    identity = seen;
    level = (status?.isFile() && attempt(() => readLevel(fs, file))) || ESFUERZO_FIJO;
    if (level !== previous) notify();
    return level;
  }

  return { esfuerzoGuardado, alCambiarEsfuerzo: (listener: LevelListener) => void listeners.push(listener) };
}
