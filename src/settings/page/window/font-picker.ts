import { $, create, hide, isShown, loadFont, setShown, show } from '../../../ui/page/index.ts';
import { FONT_LIST, familyOf, fontStack, SYSTEM_DEFAULT } from '../../look/fonts.ts';
import { outside } from '../outside.ts';
import { currentAppearance, previewValue } from './draft.ts';

/** The entries of the list, built on the first opening. */
let entries: HTMLElement[] = [];
/** The entries that the search leaves, and the highlighted one among them. */
let uiNavEls: HTMLElement[] = [];
let uiNavIdx = 0;

const search = () => $<HTMLInputElement>('uiFontSearch');
const nameOf = (entry: Element) => entry.textContent ?? '';
const currentName = () => currentAppearance().uiFont || SYSTEM_DEFAULT;

export const isUiFontPopOpen = () => isShown($('uiFontPop'));

export function showUiFont(): void {
  $('uiFontBtn').textContent = currentName();
}

export function initUiFontSelect(): void {
  $('uiFontBtn').addEventListener('click', () => (isUiFontPopOpen() ? closeUiFontPop() : openUiFontPop()));
  search().addEventListener('input', filterEntries);
  search().addEventListener('keydown', followKey);
  // The keys belong to the search box, so a press beside it must not take the focus.
  $('uiFontPop').addEventListener('mousedown', (event) => {
    if (event.target !== search()) event.preventDefault();
  });
  for (const type of ['click', 'focusin']) {
    $('settings').addEventListener(type, ({ target }) => {
      if (!$('uiFontDD').contains(target as Node)) closeUiFontPop();
    });
  }
}

function openUiFontPop(): void {
  if (entries.length === 0) buildEntries();
  show($('uiFontPop'));
  $('uiFontBtn').ariaExpanded = 'true';
  search().value = '';
  filterEntries();
  search().focus();
}

export function closeUiFontPop(): void {
  if (document.activeElement === search()) $('uiFontBtn').focus();
  hide($('uiFontPop'));
  $('uiFontBtn').ariaExpanded = 'false';
}

function buildEntries(): void {
  const list = $('uiFontList');
  const inView = new IntersectionObserver(
    (changes) => {
      for (const { target } of changes.filter((change) => change.isIntersecting)) {
        inView.unobserve(target);
        drawInItsFace(target as HTMLElement);
      }
    },
    { root: list },
  );
  entries = FONT_LIST.map((name, index) => {
    const entry = create('div', { id: `uiFont${index}`, className: 'kb-ctx-item', role: 'option' }, name);
    entry.addEventListener('click', () => selectUiFontByName(name));
    inView.observe(entry);
    return entry;
  });
  list.append(...entries);
}

function drawInItsFace(entry: HTMLElement): void {
  loadFont(familyOf(nameOf(entry)));
  entry.style.fontFamily = fontStack(nameOf(entry));
}

function filterEntries(): void {
  const wanted = search().value.toLowerCase();
  for (const entry of entries) setShown(entry, nameOf(entry).toLowerCase().includes(wanted));
  uiNavEls = entries.filter(isShown);
  uiNavIdx = wanted ? 0 : Math.max(0, FONT_LIST.indexOf(currentName()));
  setShown($('uiFontNone'), uiNavEls.length === 0);
  highlightUiNav();
}

function highlightUiNav(): void {
  const highlighted = uiNavEls[uiNavIdx];
  for (const entry of entries) entry.classList.toggle('highlighted', entry === highlighted);
  search().setAttribute('aria-activedescendant', highlighted?.id ?? '');
  if (!highlighted) return;
  drawInItsFace(highlighted);
  highlighted.scrollIntoView({ block: 'nearest' });
}

function followKey(event: KeyboardEvent): void {
  const highlighted = uiNavEls[uiNavIdx];
  if (event.isComposing || outside.updates.holdsInput() || !highlighted) return;
  if (event.key === 'Enter') {
    // The button takes the focus, and the same press would open the list again.
    event.preventDefault();
    selectUiFontByName(nameOf(highlighted));
  } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
    event.preventDefault();
    uiNavIdx = (uiNavIdx + (event.key === 'ArrowUp' ? -1 : 1) + uiNavEls.length) % uiNavEls.length;
    highlightUiNav();
  }
}

function selectUiFontByName(name: string): void {
  previewValue('uiFont', name === SYSTEM_DEFAULT ? '' : name);
  showUiFont();
  closeUiFontPop();
}
