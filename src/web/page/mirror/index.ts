// The one part of the page that the server's web mode drives. It lives in a world of its own, which no script of the
// page can reach, and takes nothing but plain data.
import { ATTACHMENTS } from '../../protocol/uploads.ts';
import type { WebCommand } from '../../records.ts';
import { type CaptureRequest, createCapture } from './capture.ts';
import { createDispatch } from './dispatch.ts';
import { createEditors } from './editors.ts';
import { createFiles } from './files.ts';
import { createGestures } from './gestures.ts';
import { createIdentity } from './identity.ts';
import { followTyping } from './typing.ts';

export function createDomBridge() {
  const identity = createIdentity();
  const editors = createEditors();
  const gestures = createGestures();
  const capture = createCapture(identity, editors);
  const typing = followTyping();
  const { validate, dispatch, fileField } = createDispatch({ identity, editors, capture, gestures, typing });
  const { validateFiles, prepareFiles, giveFocusBack, forgetFocus } = createFiles(identity, fileField);

  function edited() {
    const text = typing.edited();
    return text && { node: identity.idOf(text.field), value: text.value };
  }

  return {
    snapshot: (request: CaptureRequest) => capture.snapshot(request),
    /**
     * Tells the revision, and what has become of the text that the user typed last, once the page has done with his key
     * or click.
     */
    mark() {
      if (giveFocusBack()) capture.step();
      return { revision: capture.mark(), edited: edited() };
    },
    more: capture.more,
    isPlain: capture.isPlain,
    validate: (command: WebCommand) => validate(command),
    dispatch(command: WebCommand) {
      forgetFocus();
      return dispatch(command);
    },
    validateFiles,
    prepareFiles,

    editorState({ node }: { node: string }) {
      const element = identity.nodeOf(node);
      const version = element instanceof Element ? editors.versionOf(element) : null;
      const attachments = version === null ? [] : (element as Element).querySelectorAll(ATTACHMENTS);
      return { node, version, attachments: Array.from(attachments, (one) => identity.idOf(one)) };
    },

    cancelGestures() {
      gestures.cancel();
      return { cancelled: true };
    },

    setContext(context: string) {
      if (context === capture.context()) return;
      gestures.leave();
      capture.setContext(context);
    },
  };
}

export type DomBridge = ReturnType<typeof createDomBridge>;
