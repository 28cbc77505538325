import type { Answer } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';
import type { Attachment } from './records.ts';

export type DictationEvent =
  | { type: 'ready' }
  /** A partial result replaces the one before it. */
  | { type: 'partial' | 'final'; text: string }
  | { type: 'error'; error: string }
  /** Only when the current program ends by itself. */
  | { type: 'stopped' };

declare module '../bridge/channels.ts' {
  interface Invokes {
    'clip:read'(): string;
    'clip:write'(text: string): void;
    /** The paths of the copied files that exist. */
    'clip:files'(): string[];
    /** `data` is a PNG; not ok when the clipboard holds no image. */
    'clip:image'(): { ok: true; data: Uint8Array } | { ok: false };
    /** `path` may be a file URL. */
    'clip:write-image'(path: string): Answer;

    /** Answers the safe form of the name; the error of a full disk is "NO_SPACE". */
    'attach:save'(file: { name: string; data: Uint8Array }): Answer<Attachment>;
    /** Answers the file's own name and the path of its copy; the error of a folder is "IS_FOLDER". */
    'attach:from-path'(path: string): Answer<Attachment>;
    /** Answers the picture itself, for an image inside the attachments folder alone. */
    'attach:dataurl'(path: string): { ok: true; url: string } | { ok: false; tooBig?: true };
    /** `skipped`: the path is no copy inside the attachments folder. */
    'attach:delete'(path: string): Answer<unknown, { skipped?: undefined }> | { ok: false; skipped: true };

    /** A relative path counts from `base`. Answers the path that it resolved to, else the one asked for. */
    'open:path'(path: string, base?: string): Answer<{ path: string; error: '' }, { path: string }>;
    /** Anything but an http or https address is ignored. */
    'open:external'(url: string): void;
    'reveal:finder'(path: string, base?: string): void;

    /** The error is "helper missing" where the dictation program does not exist. */
    'dictate:start'(): Answer;
    'dictate:stop'(): { ok: true };
    /** Toggles the system's own dictation. */
    'dictation:trigger'(): Answer;
  }

  interface Events {
    'dictate:event': DictationEvent;
  }
}
