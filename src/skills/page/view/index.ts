// The skills in the manager's view: the installed ones, and those that can be installed.
import { attemptAsync, messageOf } from '../../../base/answer.ts';
import { $, kbCtxMenu, type MenuItem, setShown, showToast, t, walkWithArrows } from '../../../ui/page/index.ts';
import type { SkillEntry, SkillOrigin } from '../../channels.ts';
import { outside } from '../outside.ts';
import { showCodeModal, startCodeModal } from './code-modal.ts';
import { moveTabStop, openers, paintGroups, rowAt, takeSkills } from './list.ts';
import { marketStops, renderSkillMarket, startMarket } from './market.ts';
import { groupsOf } from './shown.ts';

const SHARE = 'Compartir skill…';
const markAs = (origin: SkillOrigin) => `Marcar como ${origin}`;
const ORIGIN_STAYS = 'No se pudo cambiar el origen';

/** How long changes elsewhere are gathered: while agents work, the folder beside the skills changes all the time. */
const AFTER_CHANGE = 500;

/**
 * Kept trimmed and in lower case, as `groupsOf` compares it with lowered text.
 */
let _skillFilter = '';
let _skillOrigin: SkillOrigin | undefined;

/** Absent until they were read for the first time. */
let skills: readonly SkillEntry[] | undefined;

/** The numbers of the last reading that began, and of the one in view: an older one may come later. */
let asked = 0;
let shown = 0;

/**
 * True while a repaint waits for its timer, so a burst of changes leads to one reading.
 */
let isDue = false;

const searchBox = () => $<HTMLInputElement>('skillsSearch');
/**
 * False also when an element around the view is hidden, as on another page of the manager.
 */
const isSeen = () => $('zuvSkills').checkVisibility();

function filterSkillCards(): void {
  // Before the first reading nothing is known, so neither notice may claim that there are no
  // skills.
  if (!skills) return;
  const groups = groupsOf(skills, { text: _skillFilter, origin: _skillOrigin });
  paintGroups(groups, _skillOrigin);
  setShown($('skillsEmpty'), skills.length === 0);
  // Shown when skills exist but the filters hide them all. With no skills at all, the other notice
  // stands alone.
  setShown($('skillsNoMatch'), skills.length > 0 && groups.length === 0);
}

async function readSkills(): Promise<void> {
  asked++;
  const reading = asked;
  const found = (await attemptAsync(() => outside.api.skillsList(null))) ?? [];
  // With readings 1 and 2 under way, if 2 arrives first `shown` becomes 2, and 1 is dropped when
  // it comes. In the usual order both are painted.
  if (reading < shown) return;
  shown = reading;
  skills = found;
  // Has to precede the painting, which looks up a row for each skill by its folder.
  takeSkills(found);
  filterSkillCards();
  renderSkillMarket(found);
}

/** Reads the skills again, soon after a change elsewhere. */
export function repaintSkills(): void {
  // A hidden view needs no reading, since `renderSkillsView` reads when it is opened.
  if (isDue || !isSeen()) return;
  isDue = true;
  outside.clock.after(AFTER_CHANGE, () => {
    // Cleared before anything else, or the call below would return at once and the change would be
    // forgotten. While a reading is still out, that call waits another 500 ms.
    isDue = false;
    // A slow disk is read once at a time.
    if (shown < asked) repaintSkills();
    else if (isSeen()) void readSkills();
  });
}

function setSkillTab(which: 'current' | 'new'): void {
  const isCurrent = which === 'current';
  $('skillsCurrentTab').ariaPressed = String(isCurrent);
  $('skillsNewTab').ariaPressed = String(!isCurrent);
  for (const id of ['skillsCurrent', 'skillsSearch']) setShown($(id), isCurrent);
  for (const id of ['skillsNew', 'skillMarketSearch']) setShown($(id), !isCurrent);
  if (!isCurrent) $('skillMarketSearch').focus();
}

function wireSkillTabs(): void {
  $('skillsCurrentTab').textContent = t('skCurrent');
  $('skillsNewTab').textContent = t('skNew');
  Object.assign($('skillMarketSearch'), { placeholder: t('skSearchMarket'), ariaLabel: t('skSearchMarket') });
  ($('skillMarketNone').firstElementChild as Element).textContent = t('noResults');
}

/**
 * The tab is set without waiting for the reading. Until that arrives, the list keeps what it
 * showed before.
 */
export function renderSkillsView(): void {
  wireSkillTabs();
  void readSkills();
  setSkillTab('current');
}

function clearFilters(): void {
  searchBox().value = '';
  // Setting the box's value from code fires no input event, so the filter is reset by hand.
  _skillFilter = '';
  _skillOrigin = undefined;
  filterSkillCards();
  // The pressed notice has just been hidden, so the focus needs a new place.
  searchBox().focus();
}

/**
 * The skill whose text was asked for last.
 */
let toRead: SkillEntry | undefined;

async function openSkill(skill: SkillEntry): Promise<void> {
  toRead = skill;
  const text = await attemptAsync(() => outside.api.skillRead(null, skill.dir));
  // A text that arrives after another skill was opened, or after the view was left, is dropped.
  // One that could not be read shows as empty.
  if (toRead === skill && isSeen()) showCodeModal(skill.name, text ?? '');
}

async function setOrigin(name: string, origin: SkillOrigin): Promise<void> {
  const answer = await outside.api
    .skillSetOrigin(name, origin)
    .catch((failure: unknown) => ({ ok: false as const, error: messageOf(failure) }));
  // Reads at once, without the delay of `repaintSkills`, so that the user sees the new mark
  // straight away.
  if (answer.ok) await readSkills();
  else showToast(answer.error || ORIGIN_STAYS);
}

function menuFor({ dir, name, origin }: SkillEntry): MenuItem[] {
  const other = origin === 'propia' ? 'importada' : 'propia';
  return [
    { label: SHARE, fn: () => outside.share.skillModal({ dir, name }) },
    { label: markAs(other), fn: () => void setOrigin(dir, other) },
  ];
}

function offerMenu(event: Event, pointAt: (element: HTMLElement) => { x: number; y: number }): void {
  const row = rowAt(event.target);
  // Away from the rows the event is left alone, so the browser's own menu can still open.
  if (!row) return;
  event.preventDefault();
  event.stopPropagation();
  const { x, y } = pointAt(row.element);
  kbCtxMenu(x, y, menuFor(row.skill), { about: row.element });
}

/**
 * A key press has no pointer position, so the menu opens at the row's lower edge, 16 pixels in
 * from its left.
 */
function below(element: HTMLElement) {
  const { left, bottom } = element.getBoundingClientRect();
  return { x: left + 16, y: bottom };
}

export function startSkillsView(): void {
  const list = $('zuvSkillsList');
  startCodeModal();
  // The list is handed over as a function because each reading replaces the array.
  startMarket(() => skills ?? [], readSkills);
  $('skillsCurrentTab').addEventListener('click', () => setSkillTab('current'));
  $('skillsNewTab').addEventListener('click', () => setSkillTab('new'));
  $('skillsNoMatch').addEventListener('click', clearFilters);
  searchBox().addEventListener('input', () => {
    _skillFilter = searchBox().value.trim().toLowerCase();
    filterSkillCards();
    $('skillsCurrent').scrollTop = 0;
  });
  list.addEventListener('contextmenu', (event) => offerMenu(event, () => event));
  // Wherever the focus enters a row, by click or arrow, Tab will come back to that row.
  list.addEventListener('focusin', ({ target }) => moveTabStop(rowAt(target)?.element));
  list.addEventListener('click', ({ target }) => {
    const row = rowAt(target);
    if (!row) return;
    // A press on the origin pill filters by it. Anywhere else in the row it opens the skill.
    if (!(target as Element).closest('.skill-origin')) return void openSkill(row.skill);
    // Pressing the pill of the origin already chosen lifts the filter.
    _skillOrigin = row.skill.origin === _skillOrigin ? undefined : row.skill.origin;
    filterSkillCards();
    // Rows above may have come or gone, so the pressed one is brought back into view.
    row.element.scrollIntoView({ block: 'nearest' });
  });
  $('zuvSkills').addEventListener('keydown', (event) => {
    // The stops are gathered anew at each key, since painting adds and removes rows.
    if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey)) offerMenu(event, below);
    else walkWithArrows(event, [searchBox(), $('skillsNoMatch'), ...openers(), ...marketStops()]);
  });
  outside.api.onDashChanged(repaintSkills);
  // Not every change to a skill's own files is told.
  window.addEventListener('focus', repaintSkills);
}
