// A file from a browser reaches the page as a paste into the field that the user aimed at.
import { messageOf } from '../../../base/answer.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { EditorReceipt } from '../../protocol/uploads.ts';
import { CalledOff } from '../gateway/failure.ts';
import { randomToken } from '../gateway/sessions.ts';
import type { BridgeHost, Guard, HostAnswer, UploadedDocument } from '../ports.ts';
import type { Page } from './page.ts';

type EditorState = Awaited<ReturnType<BridgeHost['editorState']>>;

interface Parts {
  window: Pick<ShellWindow, 'send'>;
  bridge: BridgeHost;
  page: Page;
}

export function createUploads({ registry }: MainContext, { window, bridge, page }: Parts) {
  /**
   * Hands the file to the page, and resolves once that has taken it. A page that never answers has run out of time for
   * the whole input.
   */
  function paste(ticket: string, { name, type, bytes }: UploadedDocument): Promise<void> {
    return new Promise((taken, refused) => {
      const forget = registry.on('zuv:web-upload-result', (result) => {
        if (result?.ticket !== ticket) return;
        forget();
        if (result.ok === true) taken();
        else refused(new Error('El adjunto no se pudo entregar'));
      });
      window.send('zuv:web-upload', { ticket, files: [{ name, type, bytes }] });
    });
  }

  /** Puts the file into its field. Answers what stood there before. */
  async function hand(file: UploadedDocument, guard: Guard): Promise<EditorState> {
    const { node, context } = file;
    const place = await page.place();
    guard();
    if (context && context !== place) throw new Error('Vista obsoleta');
    const before = await bridge.editorState(node);
    const ticket = randomToken();
    await bridge.prepareFiles({ node, context, ticket });
    guard();
    await paste(ticket, file);
    return before;
  }

  return {
    async deliver(file: UploadedDocument, guard: Guard): Promise<HostAnswer> {
      const { node } = file;
      const before = await hand(file, guard).catch((failure) => {
        // The page has not taken it, so there is nothing for the user to look into.
        throw failure instanceof CalledOff ? failure : new CalledOff(409, messageOf(failure));
      });
      const saved = await page.commit();
      const after = await bridge.editorState(node);
      const added = after.attachments.filter((id) => !before.attachments.includes(id));
      return { ...saved, editor: { node, from: before.version, to: after.version, added } satisfies EditorReceipt };
    },
  };
}
