import { startHistory } from './history.ts';
import { startKeys } from './keys.ts';

export function startActions(): void {
  startHistory();
  startKeys();
}
