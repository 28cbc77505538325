import { attempt } from '../../base/answer.ts';
import type { PickedFolder } from '../channels.ts';
import { outside } from './outside.ts';

/**
 * Makes the folder of a workspace that the application begins by itself. A desktop's has none, and its agents work in the
 * home folder. A browser gets files of the data root alone, so whatever they made there could not be had.
 */
export function makeOwnFolder(): PickedFolder | null {
  const { api } = outside;
  return (api.webMode && attempt(() => api.wsOwnFolder())) || null;
}
