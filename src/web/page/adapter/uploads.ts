// A file from a browser comes into the page as if it had been pasted there.
import { attempt } from '../../../base/answer.ts';
import type { Api } from '../../../bridge/api.ts';
import type { WebUpload } from '../../channels.ts';
import { TAKES_FILES, UPLOAD_TICKET } from '../../protocol/uploads.ts';

/** Pastes files into their field. False when that is gone, or takes no files any more. */
function paste({ ticket, files }: WebUpload, composers: readonly HTMLElement[]): boolean {
  const mark = `[${UPLOAD_TICKET}="${CSS.escape(ticket)}"]`;
  // A chat whose workspace is not in view stands outside the page.
  const field = document.querySelector(mark) ?? composers.find((composer) => composer.matches(mark));
  field?.removeAttribute(UPLOAD_TICKET);
  if (!field?.matches(TAKES_FILES)) return false;
  const clipboardData = new DataTransfer();
  for (const { name, type, bytes } of files) {
    clipboardData.items.add(new File([bytes as Uint8Array<ArrayBuffer>], name, { type }));
  }
  field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
  return true;
}

/** Takes the files that the server hands over. `composers`: those of every chat that lives. */
export function takeUploads(
  { onWebUpload, webUploadResult }: Pick<Api, 'onWebUpload' | 'webUploadResult'>,
  composers: () => HTMLElement[],
): void {
  onWebUpload((upload) =>
    webUploadResult({ ticket: upload.ticket, ok: attempt(() => paste(upload, composers())) === true }),
  );
}
