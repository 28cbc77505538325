export { isWebAddress, localPathOf, pathOfFileAddress } from './addresses.ts';
export { shownPath, withoutTrailingPunctuation } from './bare-paths.ts';
export { cutFences } from './fences.ts';
export { inlineHtml } from './inline.ts';
export { REVEAL_LABEL } from './link-markup.ts';
export { renderMarkdown } from './render.ts';
export { unescapeMarkup } from './unescape.ts';
