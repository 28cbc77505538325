// The one part of the page that the server's web mode drives. It lives in a world of its own, which no script of the
// page can reach, and takes nothing but plain data.
import type { WebCommand } from '../../records.ts';
import { UPLOAD_TICKET } from '../upload-target.ts';
import { type CaptureRequest, createCapture } from './capture.ts';
import { createDispatch } from './dispatch.ts';
import { createEditors } from './editors.ts';
import { createGestures } from './gestures.ts';
import { createIdentity } from './identity.ts';
import { followTyping } from './typing.ts';

const TICKET = /^[\w-]{43}$/;

export function createDomBridge() {
  const identity = createIdentity();
  const editors = createEditors();
  const gestures = createGestures();
  const capture = createCapture(identity, editors);
  const typing = followTyping();
  const { validate, dispatch, fileField } = createDispatch({ identity, editors, capture, gestures, typing });

  function edited() {
    const text = typing.edited();
    return text && { node: identity.idOf(text.field), value: text.value };
  }

  return {
    snapshot: (request: CaptureRequest) => capture.snapshot(request),
    /** Also tells what has become of the text that the user typed last, once the page has done with his key or click. */
    mark: () => ({ revision: capture.mark(), edited: edited() }),
    more: capture.more,
    isPlain: capture.isPlain,
    validate: (command: WebCommand) => validate(command),
    dispatch: (command: WebCommand) => dispatch(command),
    validateFiles(place: { node: string; context: string }) {
      fileField(place);
      return { ok: true };
    },

    prepareFiles({ ticket, ...place }: { node: string; context: string; ticket: string }) {
      const field = fileField(place);
      if (!TICKET.test(ticket)) throw new Error('invalid upload ticket');
      field.setAttribute(UPLOAD_TICKET, ticket);
      return { ready: true };
    },

    editorState({ node }: { node: string }) {
      const element = identity.nodeOf(node);
      return { node, version: element instanceof Element ? editors.versionOf(element) : null };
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
