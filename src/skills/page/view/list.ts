// The installed skills on screen, by category. What a skill says of itself goes in as text.
import { $, arrange, create, fromTemplate, setText } from '../../../ui/page/index.ts';
import type { SkillEntry, SkillOrigin } from '../../channels.ts';
import { iconOf, type SkillGroup } from './shown.ts';

interface Row {
  element: HTMLElement;
  skill: SkillEntry;
}

/** The rows by their skill's folder. A row stays the same element, so whatever the user does with it lasts. */
let rows = new Map<string, Row>();
const groups = new Map<string, HTMLElement>();

/** The row at which Tab stops. From there, arrows go through the list. */
let tabStop: HTMLElement | undefined;

const list = () => $('zuvSkillsList');

export function fill(element: HTMLElement, texts: Record<string, string>): void {
  for (const [name, text] of Object.entries(texts)) {
    const part = element.querySelector(`.skill-${name}`);
    if (part) setText(part, text);
  }
}

function showIcon(element: HTMLElement, icon: string): void {
  const { glyph, picture } = iconOf(icon);
  fill(element, { icon: glyph });
  if (!picture) return;
  const image = create('img', { loading: 'lazy', decoding: 'async', alt: '', src: picture });
  image.addEventListener('error', () => image.replaceWith(glyph));
  element.querySelector('.skill-icon')?.replaceChildren(image);
}

function rowFor(skill: SkillEntry): Row {
  const known = rows.get(skill.dir);
  const element = known?.element ?? fromTemplate('skillRow');
  const { name, desc, icon, origin } = skill;
  fill(element, { name, desc, origin });
  if (icon !== known?.skill.icon) showIcon(element, icon);
  return { element, skill };
}

/** Makes or updates the rows of these skills, before their groups are painted. */
export function takeSkills(skills: readonly SkillEntry[]): void {
  rows = new Map(skills.map((skill) => [skill.dir, rowFor(skill)]));
}

/** The row that holds the element. */
export function rowAt(target: EventTarget | null): Row | undefined {
  const element = target instanceof Element && target.closest('.skill-row');
  return element ? [...rows.values()].find((row) => row.element === element) : undefined;
}

export const openers = () => list().querySelectorAll<HTMLElement>('.skill-open');

function setReachable(row: HTMLElement | undefined, isReachable: boolean): void {
  for (const button of row?.querySelectorAll('button') ?? []) button.tabIndex = isReachable ? 0 : -1;
}

export function moveTabStop(row?: HTMLElement): void {
  if (!row || row === tabStop) return;
  setReachable(tabStop, false);
  setReachable(row, true);
  tabStop = row;
}

/** The row where the user is, or the nearest one that stays. */
function nextTabStop(stale: ReadonlySet<Element>): HTMLElement | undefined {
  const all = [...list().querySelectorAll<HTMLElement>('.skill-row')];
  const at = Math.max(0, all.indexOf(tabStop as HTMLElement));
  return [...all.slice(at), ...all.slice(0, at).reverse()].find((row) => !stale.has(row));
}

function groupFor(category: string): HTMLElement {
  const group = groups.get(category) ?? fromTemplate('skillGroup');
  groups.set(category, group);
  return group;
}

/** Brings the list up to date. The pills of `origin` are marked. */
export function paintGroups(shown: readonly SkillGroup[], origin?: SkillOrigin): void {
  const hadFocus = list().contains(document.activeElement);
  const stale = new Set(list().querySelectorAll('.skill-group, .skill-row'));
  const sections = shown.map(({ category }) => groupFor(category));
  // First of all: a row that changes its group keeps the focus only when both are on the page.
  arrange(list(), sections);
  for (const [at, { category, skills }] of shown.entries()) {
    const section = sections[at] as HTMLElement;
    const elements = skills.map(({ dir }) => (rows.get(dir) as Row).element);
    (section.firstElementChild as Element).textContent = `${category} · ${skills.length}`;
    arrange(section, elements);
    for (const element of [section, ...elements]) stale.delete(element);
    for (const element of elements) {
      const pill = element.lastElementChild as Element;
      pill.ariaPressed = String(pill.textContent === origin);
    }
  }
  moveTabStop(nextTabStop(stale));
  for (const element of stale) element.remove();
  for (const [category, group] of groups) if (!group.isConnected) groups.delete(category);
  if (hadFocus && !list().contains(document.activeElement)) tabStop?.querySelector('button')?.focus();
}
