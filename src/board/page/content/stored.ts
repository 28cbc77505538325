// Between the HTML of a card and the elements in the editor.
import { htmlWithoutFindMarks } from '../../../chat/page/find/index.ts';
import { htmlOfPortion, isPortion } from './portions.ts';
import { inert } from './text.ts';

/**
 * Marks of the interface on a picture: what it is shown from, that a click has selected it, and what is left of that.
 */
const MARKS = 'img[data-zuv-src], img.kb-img-sel, img[class=""]';

/**
 * Elements that are taken out. A style sheet would be for the whole page, and what a template holds is out of reach
 * here.
 */
const ACTIVE = 'script, style, template, iframe, frame, object, embed, link, meta, base';

/** A pattern for an address in which blanks and control characters may stand, for browsers skip them. */
const spaced = (address: string) => [...address].join('[\\0-\\x20]*');
/** Addresses that run something. An animation may set an address from a list of several. */
const ACTIVE_ADDRESS = new RegExp(
  `(?:^|;)[\\0-\\x20]*(?:${['javascript:', 'vbscript:', 'data:text/html'].map(spaced).join('|')})`,
  'i',
);

/**
 * Attributes that run something, or name the element. One that is named "getElementById" takes the place of that
 * method, for the whole page.
 */
const ACTIVE_NAME = /^on|^(?:srcdoc|id|name)$/i;

const isActive = ({ name, value }: Attr) => ACTIVE_NAME.test(name) || ACTIVE_ADDRESS.test(value);

/**
 * Stored HTML, ready for the live page: without what could run there or break it, as the board's file may come from
 * anywhere. All else stays as it is, or each card that is opened would count as changed.
 */
export function withoutScripts(html: string): DocumentFragment {
  const content = inert(html);
  for (const element of content.querySelectorAll(ACTIVE)) element.remove();
  for (const element of content.querySelectorAll('*')) {
    if (!element.hasAttributes()) continue;
    for (const { name } of [...element.attributes].filter(isActive)) element.removeAttribute(name);
  }
  return content;
}

/** Copies a node into a document without a window, where pictures load nothing. */
function inertCopy(node: Node): Element {
  const { body } = document.implementation.createHTMLDocument();
  body.append(body.ownerDocument.importNode(node, true));
  return body;
}

function withoutMarks(element: Element): string {
  if (!element.querySelector(MARKS)) return htmlWithoutFindMarks(element);
  const copy = inertCopy(element).firstElementChild as Element;
  for (const image of copy.querySelectorAll<HTMLImageElement>(MARKS)) {
    const { zuvSrc } = image.dataset;
    if (zuvSrc) image.setAttribute('src', zuvSrc);
    delete image.dataset.zuvSrc;
    image.classList.remove('kb-img-sel');
    if (!image.className.trim()) image.removeAttribute('class');
  }
  return htmlWithoutFindMarks(copy);
}

/** The HTML of each portion that is as it was when it was last read. */
type Known = WeakMap<Node, string>;

const fields = new WeakMap<Element, { changes: MutationObserver; known: Known }>();

function forgetChanged(field: Element, known: Known, records: MutationRecord[]): void {
  for (const { target } of records) {
    let part: Node | null = target;
    while (part && part.parentNode !== field) part = part.parentNode;
    if (part) known.delete(part);
  }
}

function knownPortions(field: Element): Known {
  const watched = fields.get(field);
  if (watched) {
    forgetChanged(field, watched.known, watched.changes.takeRecords());
    return watched.known;
  }
  const known: Known = new WeakMap();
  const changes = new MutationObserver((records) => forgetChanged(field, known, records));
  changes.observe(field, { subtree: true, childList: true, characterData: true, attributes: true });
  fields.set(field, { changes, known });
  return known;
}

/** The element's content as it is stored: without the marks of the interface. Those on screen stay. */
export function kbSerializedContent(element: Element): string {
  if (![...element.children].some(isPortion)) return withoutMarks(element);
  const known = knownPortions(element);
  const parts = [...element.childNodes].map((part) => {
    if (!isPortion(part)) return withoutMarks(inertCopy(part));
    const html = known.get(part) ?? withoutMarks(part);
    known.set(part, html);
    return htmlOfPortion(part, html);
  });
  return parts.join('');
}
