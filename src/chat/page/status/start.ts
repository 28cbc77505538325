import { outside } from '../outside.ts';
import { noteCompaction } from './compaction.ts';
import { loadEstimates } from './percent.ts';
import { routeProgress } from './routing.ts';

export function startProgress(): void {
  loadEstimates();
  outside.api.onProgress(routeProgress);
  outside.api.onCompacted((event) => noteCompaction(event?.convId));
}
