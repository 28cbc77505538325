import type { Loop, LoopSettings } from '../../../records.ts';

export interface LoopForm {
  element: HTMLElement;
  /** The loop that is edited. None while a new one is made. */
  loop: Loop | undefined;
  /** What no field of the page holds. */
  chosen: Pick<LoopSettings, 'skills' | 'ctxConv' | 'model'>;
  /** What the form held when it opened, without what the user had changed on an earlier page. */
  first: Partial<LoopSettings>;
}

/** The open form, one at most. It stays in the page, with its words, until it is saved or cancelled. */
export const formState: { open: LoopForm | undefined } = { open: undefined };
