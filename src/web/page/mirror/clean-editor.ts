// What a browser may put into a rich field: text and its looks. Pictures and files come back only as the very ones that
// stand there already, so nothing that is not the user's can be smuggled in.
import { ATTACHMENTS } from '../../protocol/uploads.ts';
import type { Identity } from './identity.ts';

const LENGTH_MAX = 2 ** 20;

const DROPPED = new Set([
  'script',
  'style',
  'iframe',
  'object',
  'embed',
  'template',
  'svg',
  'math',
  'noscript',
  'link',
  'meta',
]);
const KEPT = new Set([
  ...['p', 'div', 'span', 'br', 'b', 'strong', 'i', 'em', 'u', 's', 'ul', 'ol', 'li', 'blockquote', 'pre', 'code'],
  ...['a', 'img', 'font', 'sub', 'sup', 'mark', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'hr'],
]);
const STYLES = [
  'color',
  'background-color',
  'font-weight',
  'font-style',
  'font-size',
  'font-family',
  'text-decoration',
  'text-align',
  'vertical-align',
  'white-space',
];
const UNSAFE_VALUE = /url|expression|var\(|@/i;

const GONE_MAX = 100;

/** The class of the portions in which a long text stands. The page lays out only those in view. */
const PORTION = 'kb-portion';

function copyLooks(from: HTMLElement, to: HTMLElement): void {
  for (const name of STYLES) {
    const value = from.style.getPropertyValue(name);
    if (value && !UNSAFE_VALUE.test(value) && CSS.supports(name, value)) to.style.setProperty(name, value);
  }
  const copy = (name: string) => from.hasAttribute(name) && to.setAttribute(name, from.getAttribute(name) ?? '');
  if (from.localName === 'font') {
    const color = from.getAttribute('color') ?? '';
    if (color && CSS.supports('color', color)) to.style.color = color;
    copy('face');
    copy('size');
  }
  if (from.localName === 'a' && /^https?:\/\//i.test(from.getAttribute('href') ?? '')) copy('href');
}

export function createEditorContent(identity: Identity) {
  /** What the user has taken out of a field, by its id. It may come back there, by his undo or by a paste. */
  const gone = new Map<string, { element: Element; editor: Element }>();

  /** Puts the cleaned content in the place of the field's own. */
  return function replaceContent(editor: HTMLElement, html: unknown): void {
    if (typeof html !== 'string' || html.length > LENGTH_MAX) throw new Error('editor too large');
    const standing = new Map(Array.from(editor.querySelectorAll(ATTACHMENTS), (each) => [identity.idOf(each), each]));
    const taken = new Set<Element>();

    function attachmentOf(handle: string): Element | undefined {
      const left = gone.get(handle);
      const own = standing.get(handle) ?? (left?.editor === editor ? left.element : undefined);
      if (own && !taken.has(own)) {
        taken.add(own);
        if (!own.isConnected) identity.revive(own);
        return own;
      }
      // Several marks may name one file. A picture has its file to itself, which goes with it.
      const other = own ?? left?.element ?? identity.nodeOf(handle);
      const isMark = other instanceof Element && other.matches('.kb-file');
      return isMark ? (other.cloneNode(true) as Element) : undefined;
    }

    function clean(node: Node): Node[] {
      if (node instanceof Text) return [document.createTextNode(node.data)];
      if (!(node instanceof Element)) return [];
      const name = node.localName.toLowerCase();
      if (DROPPED.has(name)) return [];
      if (node.matches(ATTACHMENTS)) {
        const attachment = attachmentOf(node.getAttribute('data-zuv-node') ?? '');
        return attachment ? [attachment] : [];
      }
      const children = [...node.childNodes].flatMap(clean);
      if (!KEPT.has(name)) return children;
      const made = document.createElement(name);
      if (node instanceof HTMLElement) copyLooks(node, made);
      if (node.classList.contains(PORTION)) made.className = PORTION;
      made.append(...children);
      return [made];
    }

    const parsed = new DOMParser().parseFromString(html, 'text/html');
    editor.replaceChildren(...[...parsed.body.childNodes].flatMap(clean));
    for (const [id, element] of standing) if (!element.isConnected) gone.set(id, { element, editor });
    for (const [id, { element }] of gone) if (element.isConnected || gone.size > GONE_MAX) gone.delete(id);
  };
}
