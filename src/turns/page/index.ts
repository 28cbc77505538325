import type { PageContext } from '../../bridge/page/index.ts';
import { startRunApproval } from './run-approval.ts';

export function start(context: PageContext): void {
  startRunApproval(context);
}
