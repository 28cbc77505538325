import { basename, join } from 'node:path';
import type { Services } from '../../../base/main/services.ts';
import { statusOf } from '../../../base/main/status.ts';
import { APP_NAME } from '../../../base/product.ts';
import { zuvPaths } from '../root.ts';
import { esRaiz, identityOf, isRealFolder, isRealRoot, vacia } from './entries.ts';
import { DAMAGED_DATA, especial, isSamePlace, isVolume } from './places.ts';

export interface Destination {
  /** The folder that will be the root. */
  fin: string;
  /** What it is now: still to be created, an empty folder, or a data root that is adopted as it is. */
  estado: 'nueva' | 'vacia' | 'raiz';
  /** The identity of `fin` when it was chosen, if it existed. */
  id?: string;
  /** The identity of the folder in which `fin` is to be created. */
  padre?: string;
}

const NOMBRE = APP_NAME;
const LAST_NUMBER = 99;

/** The folders that the application may make for itself in a chosen one, in the order of trying. */
export const ownNames = (chosen: string) =>
  Array.from({ length: LAST_NUMBER }, (_, index) => join(chosen, index === 0 ? NOMBRE : `${NOMBRE} ${index + 1}`));

/** Where the root goes for a chosen folder; undefined when no name is free. Nothing is created. */
export function destino(
  services: Services,
  chosen: string,
  missingRoot = '',
): Destination | { error: string } | undefined {
  const { fs } = services;
  const existing = (fin: string, estado: Destination['estado']) => ({ fin, estado, id: identityOf(fs, fin) });
  const special = especial(services, chosen);
  if ((!special || isVolume(fs, chosen)) && esRaiz(fs, chosen)) return existing(chosen, 'raiz');
  if (!special && vacia(fs, chosen)) return existing(chosen, 'vacia');

  for (const fin of ownNames(chosen)) {
    if (!statusOf(fs, fin)) {
      // After a failed commit the old pointer would lead to a new, empty folder.
      if (missingRoot && isSamePlace(fs, fin, missingRoot)) continue;
      return { fin, estado: 'nueva', padre: identityOf(fs, chosen) };
    }
    if (isRealRoot(fs, fin)) return existing(fin, 'raiz');
    if (especial(services, fin) || !isRealFolder(fs, fin)) continue;
    if (statusOf(fs, zuvPaths(fin).data)) return { error: `«${basename(fin)}» ${DAMAGED_DATA}` };
    if (vacia(fs, fin)) return existing(fin, 'vacia');
  }
  return undefined;
}
