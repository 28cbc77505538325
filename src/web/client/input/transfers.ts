// What the user copies, cuts, pastes and drops: his clipboard and his files are here, not on the server.
import { pause, systemClock } from '../../../base/clock.ts';
import { isEditable } from '../edits.ts';
import { elementOf } from '../elements.ts';
import type { Parts } from '../parts.ts';
import { copySelectedImage, selectedPicture } from '../pictures.ts';
import { idOf } from '../queue.ts';
import { insertHtml, insertText, richTextOf, select, selectedIn } from '../rich-text.ts';

const COPIED = 'Imagen copiada';
const NOT_COPIED = 'No se pudo copiar la imagen; se conserva en la tarjeta.';
const CHANGED = 'El control cambió antes de cortar la imagen';

/** The time between two looks at whether the focus has come to where the user's last key leads. */
const LOOK = 50;

/** The elements that could load something or lead elsewhere, though another page can hardly know our mark. */
const ACTIVE = 'script, style, template, iframe, frame, object, embed, link, meta, base, form, svg, math';

const parse = (html: string) => new DOMParser().parseFromString(html, 'text/html').body;

function caretAt({ clientX, clientY }: MouseEvent): Range | undefined {
  const range = document.createRange();
  if (!document.caretPositionFromPoint) return document.caretRangeFromPoint(clientX, clientY) ?? undefined;
  const place = document.caretPositionFromPoint(clientX, clientY);
  if (place) range.setStart(place.offsetNode, place.offset);
  return place ? range : undefined;
}

export function forwardTransfers(parts: Parts): void {
  const { state, host, edits, tools, uploads } = parts;
  /** Where a drag within this page began: in a rich text it is the browser's own, which moves what is dragged. */
  let dragged: 'text' | 'page' | undefined;

  /**
   * Marks copied markup as this page's own. Its pictures go by ids, which mean something only until the server begins
   * anew.
   */
  const mark = () => `data-zuv-copy="${state.epoch}"`;

  function ownIn(html: string): Node[] {
    const body = parse(html);
    const own = body.querySelector(`[${mark()}]`) ?? body;
    for (const element of own.querySelectorAll(ACTIVE)) element.remove();
    return [...own.childNodes];
  }

  async function save(text: HTMLElement): Promise<void> {
    edits.mark(text);
    await edits.flush(idOf(text));
  }

  async function copyPicture(image: HTMLImageElement, cut: boolean): Promise<void> {
    const { generation } = state;
    const isSame = () => state.generation === generation;
    const tell = (notice: string) => isSame() && tools.notice(notice);
    const current = () => {
      if (!isSame() || !state.isController) throw new Error(CHANGED);
      // The text may be refused without its picture, which is the last word then.
      tell(COPIED);
    };
    await copySelectedImage(image, cut, save, current).then(
      () => cut || tell(COPIED),
      () => tell(NOT_COPIED),
    );
  }

  function copy(event: ClipboardEvent): void {
    const text = richTextOf(event.target);
    if (!text || !host.contains(text) || !event.clipboardData) return;
    const isCut = event.type === 'cut';
    const image = selectedPicture(text);
    if (image) {
      event.preventDefault();
      void copyPicture(image, isCut);
      return;
    }
    const range = selectedIn(text);
    if (!range || range.collapsed) return;
    event.preventDefault();
    const copied = document.createElement('div');
    copied.append(range.cloneContents());
    event.clipboardData.setData('text/plain', String(getSelection() ?? ''));
    event.clipboardData.setData('text/html', `<div ${mark()}>${copied.innerHTML}</div>`);
    if (isCut) document.execCommand('delete');
  }

  /** Sends files to the field that the user's last key is opening, as his words go there. */
  async function sendAhead(files: File[]): Promise<void> {
    while (parts.ahead.isLeaving()) await pause(systemClock, LOOK);
    uploads.send(document.activeElement ?? host, files);
  }

  function paste(event: ClipboardEvent): void {
    const { clipboardData, target } = event;
    const isElsewhere = parts.ahead.isLeaving();
    if (!state.session || !clipboardData || !(target instanceof Element)) return;
    if (!host.contains(target) && !isElsewhere) return;
    const text = richTextOf(target);
    const [words, html] = ['text/plain', 'text/html'].map((type) => clipboardData.getData(type)) as [string, string];
    const files = [...clipboardData.files];
    // Office programs add a picture of the words that they copy.
    const isText = words !== '' && (files.length === 0 || parse(html).textContent?.trim() !== '');
    if (isText && isElsewhere) parts.ahead.write(words);
    else if (text && state.epoch && html.includes(mark())) insertHtml(...ownIn(html));
    else if (text && isText) insertText(words);
    else if (files.length > 0 && !isText && isElsewhere && isEditable(target)) void sendAhead(files);
    else if (files.length > 0 && !isText && (isEditable(target) || uploads.fieldFor(target)))
      uploads.send(target, files);
    else if (!text) return;
    event.preventDefault();
  }

  function drop(event: DragEvent): void {
    const { type, dataTransfer } = event;
    const target = elementOf(event.target);
    if (event.defaultPrevented || dragged === 'text' || !dataTransfer) return;
    const isOfFiles = !dragged && dataTransfer.types.includes('Files');
    const text = richTextOf(target);
    // Left alone, the browser would open a file in place of the page.
    if (isOfFiles || (text && type === 'drop')) event.preventDefault();
    if (type !== 'drop' || !state.session || !target) return;
    if (isOfFiles) {
      uploads.send(target, [...dataTransfer.files]);
    } else if (text) {
      const caret = caretAt(event);
      text.focus({ preventScroll: true });
      if (caret) select(caret);
      insertText(dataTransfer.getData('text/plain'));
    }
  }

  for (const type of ['copy', 'cut'] as const) document.addEventListener(type, copy);
  document.addEventListener('paste', paste);
  document.addEventListener('dragstart', ({ target }) => {
    dragged = richTextOf(target) ? 'text' : 'page';
  });
  // Nobody tells of an end when the page has taken away what was dragged. The pointer moves again only after one.
  for (const type of ['dragend', 'pointermove'] as const) {
    document.addEventListener(type, () => {
      dragged = undefined;
    });
  }
  for (const type of ['dragover', 'drop'] as const) document.addEventListener(type, drop);
}
