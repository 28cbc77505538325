import type { PageContext } from '../../bridge/page/index.ts';
import { startDoneLines } from './done-lines/index.ts';
import { outside, type Ports } from './outside.ts';

export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  startDoneLines();
}
