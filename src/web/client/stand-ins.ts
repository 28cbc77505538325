// What stands in a rich text for a file until the server has it. So its writer sees it at once where he has put it, goes
// on writing around it, and takes it back like anything else.
import { ATTACHMENTS } from '../protocol/uploads.ts';
import { make } from './elements.ts';
import type { Parts } from './parts.ts';
import { pngOf } from './pictures.ts';
import { idOf } from './queue.ts';
import { insertHtml, putCaretBehind, richTextOf, WAITING } from './rich-text.ts';
import { failure } from './state.ts';
import { NODE } from './view.ts';

const NO_COPY = 'no se puede copiar desde aquí. Adjúntalo otra vez.';

/** The attribute that names the file of a mark, as its address does for a picture. */
const FILE = 'data-zuv-file';

async function copyOf(element: HTMLElement): Promise<Blob> {
  if (element instanceof HTMLImageElement) {
    if (element.src.startsWith('data:')) return pngOf(element);
    const response = await fetch(element.src).catch(() => undefined);
    if (response?.ok) return response.blob();
  }
  throw failure(NO_COPY, { isNotDispatched: true });
}

/** Follows what stands for files in rich texts. `upload` hears of each file that the server lacks. */
export function createStandIns(
  { host, view }: Parts,
  upload: (text: HTMLElement, name: string, file: () => Promise<Blob>, standIn: HTMLElement) => void,
) {
  /** The files that were given here, by their addresses. */
  const given = new Map<string, { file: File; text: HTMLElement }>();
  /** What stands for files that are on their way. */
  const waiting = new WeakSet<Element>();

  /** Looks for pictures and files that have come into the text: by a paste, a drag or an undo. */
  function lookAt(text: HTMLElement): void {
    const seen = new Set<string>();
    for (const element of text.querySelectorAll<HTMLElement>(ATTACHMENTS)) {
      const id = idOf(element);
      const original = view.nodes.get(id) ?? null;
      // A copy may stand before its original.
      const isCopy = text.contains(original) ? element !== original : seen.has(id);
      // Several marks may name one file. A picture has its file to itself.
      const isKnown = id !== '' && (element.matches('.kb-file') || (view.owns(text, id) && !isCopy));
      seen.add(id);
      if (isKnown || waiting.has(element)) continue;
      element.removeAttribute(NODE);
      element.classList.add(WAITING);
      waiting.add(element);
      // The browser has followed the caret before it knew how large the picture is.
      if (element instanceof HTMLImageElement) {
        element.addEventListener('load', () => element.scrollIntoView({ block: 'nearest' }), { once: true });
      }
      const file = given.get(element.getAttribute(FILE) ?? element.getAttribute('src') ?? '')?.file;
      upload(text, file?.name ?? 'imagen', async () => file ?? copyOf(element), element);
    }
  }

  function standInFor(file: File, text: HTMLElement): Node[] {
    const { name, type } = file;
    const address = URL.createObjectURL(file);
    given.set(address, { file, text });
    if (type.startsWith('image/')) return [make('img', { src: address, alt: name })];
    const mark = make('span', { className: 'kb-file', contentEditable: 'false' }, `📎 ${name}`);
    mark.setAttribute(FILE, address);
    // What is typed next goes behind the mark, not into it.
    return [mark, new Text('\u00a0')];
  }

  /** Forgets files whose text is gone. Each card that is opened has a text of its own, so they cannot come back. */
  function forgetGone(): void {
    for (const [address, { text }] of given) {
      if (text.isConnected) continue;
      URL.revokeObjectURL(address);
      given.delete(address);
    }
  }

  host.addEventListener('input', ({ target }) => {
    const text = richTextOf(target);
    if (text) lookAt(text);
  });

  return {
    insert(text: HTMLElement, files: File[]): void {
      forgetGone();
      putCaretBehind(text);
      const standIns = files.flatMap((file) => standInFor(file, text));
      if (insertHtml(...standIns)) return;
      text.append(...standIns);
      text.dispatchEvent(new InputEvent('input', { bubbles: true }));
    },

    /** Ends the wait: the file is there, or never will be. */
    settle(standIn: Element): void {
      waiting.delete(standIn);
      standIn.classList.remove(WAITING);
    },
  };
}
