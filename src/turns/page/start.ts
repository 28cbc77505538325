import type { PageContext } from '../../bridge/page/index.ts';
import { outside, type Ports } from './outside.ts';
import { startRunApproval } from './run-approval.ts';

export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  startRunApproval(context);
}
