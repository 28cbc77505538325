import type { Loop, LoopSettings } from '../../../records.ts';

export interface LoopForm {
  element: HTMLElement;
  /** None while a new one is made. */
  loop: Loop | undefined;
  /** What no field of the page holds. */
  chosen: Pick<LoopSettings, 'skills' | 'ctxConv' | 'model'>;
  /** What it held when it opened, without what the user had changed on an earlier page. */
  first: Partial<LoopSettings>;
}

/** One at most. It stays in the page, with its words, until it is saved or cancelled. */
export const formState: { open: LoopForm | undefined } = { open: undefined };
