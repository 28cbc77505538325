// What page, server and browser agree on about the files that a user brings along.
import { MiB } from '../../base/sizes.ts';

/** Fields whose paste takes files. */
export const TAKES_FILES =
  '#zuvAsk, .panel textarea, #kbEdContent[contenteditable="true"], .loop-form-task, .loop-form-stop';

/** What a rich text holds beside its words: pictures, and the marks of other files. */
export const ATTACHMENTS = 'img, .kb-file';

/** The mark, an attribute, by which the page finds the field that a file is for. It serves once. */
export const UPLOAD_TICKET = 'data-zuv-upload-ticket';

export const UPLOAD_MAX = 64 * MiB;

/** What a file has made of a rich field: versions of its content, and the pictures and files that are new in it. */
export interface EditorReceipt {
  node: string;
  from: number | null;
  to: number | null;
  added: string[];
}
