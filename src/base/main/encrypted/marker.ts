import { readFileBufStrict } from '../read.ts';
import type { FileSystem } from '../services.ts';

const MARKER_CAP = 128;

/** A file with a fixed text. It says that another file once existed, so that its loss is not taken for a first run. */
export interface Marker {
  file: string;
  text: string;
  /** The error when the file holds anything else. */
  damaged: string;
}

/** Whether the marker is there. False only when it does not exist. */
export function markerSeen(fs: FileSystem, { file, text, damaged }: Marker): boolean {
  const bytes = readFileBufStrict(fs, file, MARKER_CAP);
  if (bytes && bytes.toString('utf8') !== text) throw new Error(damaged);
  return bytes !== null;
}
