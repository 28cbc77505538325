import type {} from '../bridge/channels.ts';

/** An update that this copy cannot install by itself. */
export interface StuckUpdate {
  version: string;
  tries: number;
  /** The first failure. */
  since: number;
  /** It did not fit on the disk. */
  lacksRoom: boolean;
  /** Where people fetch a copy by hand; empty when nobody has named a page. */
  page: string;
}

declare module '../bridge/channels.ts' {
  interface Sends {
    /** The page's answer to `zuv:prepare-restart`. */
    'zuv:restart-ready'(answer: { safe: boolean }): void;
    'zuv:update-stuck-shown'(shown: { version: string }): void;
  }

  interface Events {
    'zuv:prepare-restart': undefined;
    'zuv:restart-cancelled': undefined;
    'zuv:update-stuck': StuckUpdate;
  }
}
