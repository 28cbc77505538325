import type { Ahead } from './ahead.ts';
import type { Connection } from './connection.ts';
import type { Control } from './control.ts';
import type { Delivery } from './delivery.ts';
import type { Drafts } from './drafts.ts';
import type { Edits } from './edits.ts';
import type { Gestures } from './input/pointer.ts';
import type { Native } from './native/index.ts';
import type { Queue } from './queue.ts';
import type { Request } from './requests.ts';
import type { State } from './state.ts';
import type { Tools } from './tools.ts';
import type { Uploads } from './uploads.ts';
import type { View } from './view.ts';

/**
 * All parts of the browser's side. They need each other in circles, so each is reached here when it is used, not when
 * it is made.
 */
export interface Parts {
  state: State;
  host: HTMLElement;
  view: View;
  request: Request;
  delivery: Delivery;
  queue: Queue;
  edits: Edits;
  drafts: Drafts;
  ahead: Ahead;
  control: Control;
  gestures: Gestures;
  native: Native;
  tools: Tools;
  uploads: Uploads;
  connection: Connection;
}
