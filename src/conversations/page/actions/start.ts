/*
 * Starts the chat actions, which here means the history alone.
 */
import { startHistory } from './history.ts';

export function startActions(): void {
  startHistory();
}
