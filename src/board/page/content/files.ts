// What a card's content names: pictures by their address, other files by their path.
import { attempt } from '../../../base/answer.ts';
import { inert } from './text.ts';

const FILE = /^file:/i;
const CHIP = 'span.kb-file[data-path]';

export const isFileUrl = (source: string) => FILE.test(source);

/** The path in a file's address. Undefined when the address was not encoded as ours are. */
export const decodedPath = (source: string) => attempt(() => decodeURI(source.replace(/^file:\/\//i, '')));

/** What is stored for the picture, also while it is shown from a copy. */
export const storedSource = (image: Element) => image.getAttribute('data-zuv-src') ?? image.getAttribute('src') ?? '';

/** The pictures of an element in document order. One whose path cannot be read keeps its address. */
export function kbImagesOfEl(root: ParentNode): { path: string }[] {
  const sources = [...root.querySelectorAll('img')].map(storedSource).filter(Boolean);
  return sources.map((source) => ({ path: /^data:/i.test(source) ? source : (decodedPath(source) ?? source) }));
}

export const kbImagesOf = (html: string) => kbImagesOfEl(inert(html));

/** The files that the content names: its pictures, then its chips. */
export function kbFilePaths(html: string): string[] {
  const content = inert(html);
  const pictures = [...content.querySelectorAll('img')].map(storedSource).filter(isFileUrl);
  const chips = [...content.querySelectorAll<HTMLElement>(CHIP)].map(({ dataset }) => dataset.path);
  return [...pictures.map(decodedPath), ...chips].flatMap((path) => path || []);
}
