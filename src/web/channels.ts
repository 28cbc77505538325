import type {} from '../bridge/channels.ts';

export type StorageMutation =
  { op: 'set'; key: string; value: string } | { op: 'remove'; key: string } | { op: 'clear' };

/**
 * A change of the page's storage. The `stateJSON` of "init" is the page's own storage, which the durable state
 * replaces.
 */
export type WebStorageRequest = StorageMutation | { op: 'init'; stateJSON: string };

/** Tells how a change went. Only "init" is answered with `stateJSON`: the whole durable state. */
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

// These channels are handled in web mode only.
declare module '../bridge/channels.ts' {
  interface Invokes {
    /** Ends an execution. Rejects, and it stays open, when the conversations are not safely on disk. */
    'zuv:web-execution-complete'(reqId: string): { ok: true };
  }

  interface Sends {
    'zuv:web-upload-result'(result: { ticket: string; ok: boolean }): void;
  }

  interface Calls {
    /** Answers when the change is on disk. A refused one has changed nothing. */
    'zuv:web-storage'(request: WebStorageRequest): WebStorageAnswer;
    /** Ends the server's process: the page's storage has failed. */
    'zuv:web-storage-failed'(): { ok: false };
    /** `blocked`: an execution of an earlier start is still open. */
    'zuv:web-execution-state'(): { ok: true; blocked: boolean } | { ok: false; blocked: true };
  }

  interface Events {
    /** Something that only a desktop can do was asked for. A sentence for the user. */
    'zuv:web-notice': string;
    'zuv:web-upload': WebUpload;
  }
}
