// HTML that this page put on the clipboard, and how it comes back from there.
import { randomBase36 } from '../../../base/ids.ts';
import { create } from '../../../ui/page/index.ts';
import { keepsBlanks } from './lines.ts';
import { kbSerializedContent } from './stored.ts';
import { inert } from './text.ts';

const DROPPED = 'script, style, iframe, object, embed, link, meta, noscript, svg, math, form, input, button';

const ALLOWED = new Set(
  'div span p br b i u em strong ul ol li blockquote pre code h1 h2 h3 h4 img a mark hr'.split(' '),
);

/**
 * Marks HTML as ours. No other page can know it, so none can pass its HTML, and the local files that it names, for
 * ours.
 */
let KB_COPY_TOKEN = '';

const marker = () => {
  KB_COPY_TOKEN ||= randomBase36(24);
  return `data-zuv-kb="${KB_COPY_TOKEN}"`;
};

export const isOwnHtml = (html: string) => html.includes(marker());

export function ownHtml(copied: DocumentFragment): string {
  return `<div ${marker()}>${kbSerializedContent(create('div', {}, copied))}</div>`;
}

export function chipOf(path: string, name: string): HTMLElement {
  const chip = create('span', { className: 'kb-file', contentEditable: 'false', title: path }, `📎 ${name || 'file'}`);
  chip.dataset.path = path;
  return chip;
}

/** The attributes that may stay on an element; undefined when it has none of those that it needs. */
function keptAttributes(element: Element): Record<string, string> | undefined {
  const address = (name: string, allowed: RegExp) => {
    const value = element.getAttribute(name) ?? '';
    return allowed.test(value) ? { [name]: value } : undefined;
  };
  if (element.localName === 'img') return address('src', /^(?:file:|data:image\/)/i);
  if (element.localName === 'a') return address('href', /^https?:/i);
  if (element.localName !== 'span') return {};
  const path = element.classList.contains('kb-file') && element.getAttribute('data-path');
  if (path) return { class: 'kb-file', contenteditable: 'false', 'data-path': path, title: path };
  return keepsBlanks(element) ? { style: 'white-space: pre' } : {};
}

function clean(element: Element): void {
  const kept = keptAttributes(element);
  if (!ALLOWED.has(element.localName)) element.replaceWith(...element.childNodes);
  else if (!kept && element.localName === 'img') element.remove();
  for (const { name } of [...element.attributes]) element.removeAttribute(name);
  for (const [name, value] of Object.entries(kept ?? {})) element.setAttribute(name, value);
}

/**
 * Cleans HTML that comes back from the clipboard. That may have wrapped it, and another program may have changed it.
 */
export function _kbRichFragment(html: string): DocumentFragment {
  const content = inert(html);
  const own = content.querySelector('div[data-zuv-kb]');
  own?.replaceWith(...own.childNodes);
  for (const element of content.querySelectorAll(DROPPED)) element.remove();
  // From the end, so that each comes after its children.
  for (const element of [...content.querySelectorAll('*')].reverse()) clean(element);
  return content;
}
