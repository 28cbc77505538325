// Fields that files are on their way to. Their user may look at something else until those are here.
import { UPLOAD_TICKET } from '../../protocol/uploads.ts';
import type { Identity } from './identity.ts';

const TICKET = /^[\w-]{43}$/;
const AWAITED_MAX = 20;

export interface FilePlace {
  node: string;
  context: string;
}

export function createFiles(identity: Identity, fieldAt: (place: FilePlace) => Element) {
  /** The fields by their ids, also while their chats are put aside. */
  const awaited = new Map<string, { field: Element; binding: string }>();
  /** The field that a file goes into now, and what had the focus before. */
  let taking: { field: Element; focused: Element | null } | undefined;

  function find(place: FilePlace): Element {
    const { node, context } = place;
    const known = context ? undefined : awaited.get(node);
    const field = known?.field ?? fieldAt(place);
    const binding = identity.bindingOf(field);
    // The field's panel shows another chat by now.
    if (known && known.binding !== binding) throw new Error('stale action');
    // The page takes files back from a text that nobody sees.
    if (field.matches('[contenteditable]') && !field.checkVisibility()) throw new Error('stale node');
    identity.expect(field);
    awaited.delete(node);
    awaited.set(node, { field, binding });
    const [oldest = ''] = awaited.keys();
    if (awaited.size > AWAITED_MAX) awaited.delete(oldest);
    return field;
  }

  return {
    validateFiles(place: FilePlace) {
      find(place);
      return { ok: true };
    },

    prepareFiles({ ticket, ...place }: FilePlace & { ticket: string }) {
      const field = find(place);
      if (!TICKET.test(ticket)) throw new Error('invalid upload ticket');
      field.setAttribute(UPLOAD_TICKET, ticket);
      taking = { field, focused: document.activeElement };
      // The user's caret is elsewhere. Without one here, the page puts the file at the end.
      const selection = getSelection();
      if (selection && field.contains(selection.anchorNode)) selection.removeAllRanges();
      return { ready: true };
    },

    /**
     * Gives the focus back, once the page has taken the file and its caret with it. True when the user was elsewhere.
     */
    giveFocusBack(): boolean {
      const { field, focused } = taking ?? {};
      taking = undefined;
      if (!field || field === focused || field !== document.activeElement) return false;
      if (focused instanceof HTMLElement && focused !== document.body) focused.focus({ preventScroll: true });
      else (field as HTMLElement).blur();
      return true;
    },

    /** Forgets where the focus was: the user goes on, whatever has become of the last file. */
    forgetFocus(): void {
      taking = undefined;
    },
  };
}
