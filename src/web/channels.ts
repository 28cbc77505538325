import type {} from '../bridge/channels.ts';

export type StorageMutation =
  { op: 'set'; key: string; value: string } | { op: 'remove'; key: string } | { op: 'clear' };

/** The `stateJSON` of "init" is the page's storage, used as a seed only while nothing durable exists. */
export type WebStorageRequest = StorageMutation | { op: 'init'; stateJSON: string };

/** Only "init" is answered with `stateJSON`: the whole durable state. */
export type WebStorageAnswer = { ok: true; stateJSON?: string } | { ok: false };

export interface UploadedFile {
  name: string;
  type: string;
  bytes: Uint8Array;
}

export interface WebUpload {
  /** Marks the element that the files are pasted into; serves once. */
  ticket: string;
  files: UploadedFile[];
}

// Handled in web mode only.
declare module '../bridge/channels.ts' {
  interface Invokes {
    /** Rejects, and the execution stays open, when the conversations are not safely on disk. */
    'zuv:web-execution-complete'(reqId: string): { ok: true };
  }

  interface Sends {
    'zuv:web-upload-result'(result: { ticket: string; ok: boolean }): void;
  }

  interface Calls {
    /** A failure ends the process, so that the page never keeps a state that is not on disk. */
    'zuv:web-storage'(request: WebStorageRequest): WebStorageAnswer;
    /** Ends the process. */
    'zuv:web-storage-failed'(): { ok: false };
    /** `blocked`: an execution of an earlier start is still open. */
    'zuv:web-execution-state'(): { ok: true; blocked: boolean } | { ok: false; blocked: true };
  }

  interface Events {
    'zuv:web-upload': WebUpload;
  }
}
