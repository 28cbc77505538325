// The built-in catalog, from which the user installs skills.
import { messageOf } from '../../../base/answer.ts';
import { $, fromTemplate, setShown, showToast, t } from '../../../ui/page/index.ts';
import { type CatalogSkill, SKILL_MARKET } from '../../catalog.ts';
import type { SkillCreateAnswer, SkillEntry } from '../../channels.ts';
import { outside } from '../outside.ts';
import { fill } from './list.ts';
import { isInstalled, offersFor } from './shown.ts';

const notInstalled = (name: string, why: string) => `No se pudo instalar «${name}»: ${why}`;

/**
 * In the same form as the filter of the installed skills: trimmed and in lower case.
 */
let _marketFilter = '';

/**
 * The rows are made once, in `startMarket`. Later renderings change their texts and visibility but
 * never replace them, so the focus can stay where it is.
 */
const offers = new Map<CatalogSkill, HTMLElement>();
/**
 * Skills whose installation is still under way. Their buttons refuse a second press.
 */
const installing = new Set<CatalogSkill>();

const searchBox = () => $<HTMLInputElement>('skillMarketSearch');

const buttonOf = (row: HTMLElement) => row.querySelector('button') as HTMLButtonElement;

/**
 * Rows that the search hides are included here too.
 */
export const marketStops = () => [searchBox(), ...[...offers.values()].map(buttonOf)];

export function renderSkillMarket(skills: readonly SkillEntry[]): void {
  const found = new Set(offersFor(_marketFilter));
  for (const [skill, row] of offers) {
    const isThere = isInstalled(skill, skills);
    const button = buttonOf(row);
    setShown(row, found.has(skill));
    const label = t(isThere ? 'skInstalled' : 'skInstall');
    fill(row, { install: label });
    // The button's text is the same in each row, so the label adds the skill's name for screen
    // readers.
    button.ariaLabel = `${label}: ${skill.name}`;
    // One that is really disabled would lose the focus, and with it the user's place in the list.
    button.ariaDisabled = String(isThere || installing.has(skill));
  }
  setShown($('skillMarketNone'), found.size === 0);
}

/** Lists the catalog. `readAgain` brings the view of the installed skills up to date. */
export function startMarket(skills: () => readonly SkillEntry[], readAgain: () => Promise<void>): void {
  const render = () => renderSkillMarket(skills());

  async function install(skill: CatalogSkill): Promise<void> {
    installing.add(skill);
    render();
    const { name } = skill;
    const answer = await outside.api
      .skillCreate(name)
      .catch((failure: unknown): SkillCreateAnswer => ({ ok: false, error: messageOf(failure) }));
    // A skill that exists already counts as installed: the user has what was asked for.
    const isThere = answer.ok || answer.exists;
    showToast(isThere ? t('skInstalledToast') : notInstalled(name, answer.error));
    // The mark in `installing` stays until the list has been read again. Taken away earlier, the
    // button could offer the skill once more before the new list shows it as installed.
    if (isThere) await readAgain();
    installing.delete(skill);
    render();
  }

  for (const skill of SKILL_MARKET) {
    const { name, description: desc, category, icon } = skill;
    const row = fromTemplate('skillOffer');
    fill(row, { name, desc, category, icon });
    buttonOf(row).addEventListener('click', ({ currentTarget }) => {
      // `aria-disabled` only describes the button and clicks still arrive, so they are refused
      // here.
      if ((currentTarget as Element).ariaDisabled !== 'true') void install(skill);
    });
    offers.set(skill, row);
  }
  $('skillMarket').prepend(...offers.values());
  searchBox().addEventListener('input', () => {
    _marketFilter = searchBox().value.trim().toLowerCase();
    render();
  });
}
