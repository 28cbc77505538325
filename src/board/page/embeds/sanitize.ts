// A stored card's HTML, for reading: only what is listed here reaches the page.
import { attempt } from '../../../base/answer.ts';

const TAGS = new Set(
  (
    'DIV SPAN P BR B I U EM STRONG UL OL LI BLOCKQUOTE PRE CODE H1 H2 H3 H4 IMG A MARK HR ' +
    'TABLE THEAD TBODY TR TD TH'
  ).split(' '),
);

const ATTRIBUTES = new Map([
  ['IMG', ['src', 'alt', 'width', 'height']],
  ['A', ['href']],
]);

const ADDRESS = /^(?:file:|data:image\/|https:|http:)/;

const PASSES = 25;

const isAllowed = (element: Element) => TAGS.has(element.tagName);

function cleanAttributes(element: Element): void {
  const allowed = ATTRIBUTES.get(element.tagName) ?? [];
  for (const { name, value } of [...element.attributes]) {
    const isAddress = name === 'src' || name === 'href';
    const stays = allowed.includes(name) && (!isAddress || ADDRESS.test(value.trim().toLowerCase()));
    if (!stays) element.removeAttribute(name);
  }
}

/** The elements that are not allowed, without the ones inside them. */
const foreignIn = (content: DocumentFragment) =>
  [...content.querySelectorAll('*')].filter(
    (element) => !isAllowed(element) && !(element.parentElement && !isAllowed(element.parentElement)),
  );

function clean(html: string): string {
  const template = document.createElement('template');
  template.innerHTML = html;
  const { content } = template;
  // What stood inside them stays, and may hold further ones.
  for (let pass = 0, foreign = foreignIn(content); pass < PASSES && foreign.length > 0; pass++) {
    for (const element of foreign) element.replaceWith(...element.childNodes);
    foreign = foreignIn(content);
  }
  for (const element of content.querySelectorAll('*')) {
    if (isAllowed(element)) cleanAttributes(element);
    else element.remove();
  }
  return template.innerHTML;
}

/** A card's HTML with what is allowed alone. Empty rather than in doubt. */
export const sanitizeCardHtml = (html: string): string => attempt(() => clean(html)) ?? '';
