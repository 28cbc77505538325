// A file from a browser reaches the page as a paste into the field that the user aimed at.
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { randomToken } from '../gateway/sessions.ts';
import type { BridgeHost, Guard, HostAnswer, UploadedDocument } from '../ports.ts';
import type { Page } from './page.ts';

interface Parts {
  window: Pick<ShellWindow, 'send'>;
  bridge: BridgeHost;
  page: Page;
}

export function createUploads({ registry }: MainContext, { window, bridge, page }: Parts) {
  /** Resolves once the page has taken it. A page that never answers has run out of time for the whole input. */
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

  return {
    async deliver(file: UploadedDocument, guard: Guard): Promise<HostAnswer> {
      const { node, context } = file;
      const place = await page.place();
      guard();
      if (context !== place) throw new Error('Vista obsoleta');
      const { version: from } = await bridge.editorState(node);
      const ticket = randomToken();
      await bridge.prepareFiles({ node, context, ticket });
      guard();
      await paste(ticket, file);
      const saved = await page.commit();
      const { version: to } = await bridge.editorState(node);
      return { ...saved, editor: { node, from, to } };
    },
  };
}
