// How every part of the application reads a reply. All of it is pure.
// It runs on the page's thread over whatever a model writes: no pattern here may take more than linear time.

import { acknowledgment } from './acknowledgment.ts';
import { assemble, contiene, harnessRedriven } from './assembly.ts';
import { deliveryChunks, deliveryMessages, deliveryProtocol } from './delivery-blocks.ts';
import { reviewedDeliveries } from './excerpts.ts';
import { reportedFor, reportedProgress } from './progress-reports.ts';
import { cubre, deliveryScopes, sameScopes } from './scopes.ts';
import { delivery, request } from './user-waits.ts';
import { limit, outsideCode, protocolText, replaceOutsideCode, visible } from './visible.ts';
import { resume, resumeParts, taskText } from './wait-answers.ts';

/** What the page publishes for scripts outside its bundle. Code inside imports each function from its own file. */
export const TASK_DEPENDENCY = Object.freeze({
  outsideCode,
  protocolText,
  replaceOutsideCode,
  visible,
  limit,
  request,
  delivery,
  resume,
  resumeParts,
  taskText,
  acknowledgment,
  deliveryProtocol,
  deliveryChunks,
  deliveryMessages,
  deliveryScopes,
  assemble,
  sameScopes,
  contiene,
  cubre,
  reportedFor,
  reportedProgress,
  harnessRedriven,
  reviewedDeliveries,
});
