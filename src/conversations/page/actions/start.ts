import { startHistory } from './history.ts';
import { startKeys } from './keys.ts';
import { startMovedDrafts } from './moved-drafts.ts';

export function startActions(): void {
  startHistory();
  startKeys();
  startMovedDrafts();
}
