// The script through which an agent consults another model appends "seat, tab, model" for each one that answered.
import { join } from 'node:path';
import { subscriptionsFolder } from '../../../accounts/main/turn-scope.ts';
import { attempt } from '../../../base/answer.ts';
import { randomHex } from '../../../base/ids.ts';
import { readHeadUtf8 } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { PRIVATE_FOLDER } from '../../../base/main/write.ts';
import { KiB } from '../../../base/sizes.ts';
import { type MuseNames, nombreConsulta } from '../../model-names.ts';

const REPORT_MAX = 256 * KiB;
const KEY_MAX = 60;
const CONSULT = /^([a-z]+)\t([\w.:/-]{0,100})$/;

/** A new path for the report; the script creates the file. */
export function archivoConsultas(fs: FileSystem, profile: string, key: string): string {
  const folder = join(subscriptionsFolder(profile), 'consultas');
  attempt(() => fs.mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER }));
  return join(folder, `${key.slice(0, KEY_MAX).replace(/[^\w.-]/g, '_')}-${randomHex(6)}.tsv`);
}

/** The display names in the report, in its order. A line without its line feed is still being written. */
export function leeConsultas(fs: FileSystem, file: string, museNombre: MuseNames): string[] {
  const lines = readHeadUtf8(fs, file, REPORT_MAX).split('\n').slice(0, -1);
  return lines.flatMap((line) => {
    const [, seat = '', model = ''] = CONSULT.exec(line) ?? [];
    return attempt(() => nombreConsulta(seat, model, museNombre)) || [];
  });
}
