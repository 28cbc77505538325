import { create, setText, t } from '../../../ui/page/index.ts';
import { pulsePhase } from '../card/run.ts';
import { chipLabel } from '../card/texts.ts';
import { outside } from '../outside.ts';
import type { EmbedFace } from './source.ts';

export type Badge = 'running' | 'done' | '';

const PULSE = 1200;

/** What a screen reader says: a sign has no words. */
const BADGE_NAMES = { running: 'Trabajando…', done: 'Done', '': null };

const partOf = (embed: Element, name: string) => embed.querySelector<HTMLElement>(`:scope > .${name}`);

export function emptyEmbed(cardId: string): HTMLElement {
  const embed = create(
    'div',
    { className: 'kb-card kb-embed', title: t('kbOpenCard'), role: 'button', tabIndex: 0 },
    create('div', { className: 'kb-card-title' }),
    create('div', { className: 'kb-card-meta' }),
    create('span', { className: 'kb-embed-st' }),
  );
  embed.dataset.kbEmbed = cardId;
  return embed;
}

function paintSnippet(embed: Element, text: string): void {
  const shown = partOf(embed, 'kb-card-snip');
  if (!text) shown?.remove();
  else if (shown) setText(shown, text);
  else partOf(embed, 'kb-card-meta')?.before(create('div', { className: 'kb-card-snip' }, text));
}

/** Touches only what differs: this runs at every step of every agent. */
export function paintFace(embed: Element, { title, snippet, chips, priority }: EmbedFace): void {
  const name = partOf(embed, 'kb-card-title');
  if (name) setText(name, title);
  paintSnippet(embed, snippet);
  const row = partOf(embed, 'kb-card-meta');
  const shown = [...(row?.children ?? [])].map(({ textContent }) => textContent);
  if (row && (shown.length !== chips.length || chips.some((chip, at) => chip !== shown[at]))) {
    row.replaceChildren(...chips.map((chip) => create('span', { className: 'kb-chip' }, ...chipLabel(chip))));
  }
  if (embed.classList.contains(priority)) return;
  for (const name of [...embed.classList]) if (name.startsWith('prio-')) embed.classList.remove(name);
  embed.classList.add(priority);
}

export function paintBadge(embed: Element, state: Badge): void {
  const badge = partOf(embed, 'kb-embed-st');
  const className = state ? `kb-embed-st ${state}` : 'kb-embed-st';
  if (!badge || badge.className === className) return;
  badge.className = className;
  badge.textContent = state === 'done' ? '✓' : '';
  badge.role = state ? 'img' : null;
  badge.ariaLabel = BADGE_NAMES[state];
  badge.style.animationDelay = state === 'running' ? pulsePhase(PULSE, outside.clock.now()) : '';
}
