import { COMPACT_MARKER } from '../../../conversations/index-entry.ts';
import { create, t } from '../../../ui/page/index.ts';
import { capForRender } from '../../drawn-text.ts';
import { readUsageNote } from '../../usage-note.ts';

const KINDS = {
  'compact-note': { icon: '🗜', glyph: 'glyph-compress' },
  'usage-note': { icon: '⏳', glyph: 'glyph-hourglass' },
};

function appendBox(list: HTMLElement, className: keyof typeof KINDS, title: string, body: string): HTMLElement {
  const { icon, glyph } = KINDS[className];
  const lead = title ? [create('b', {}, title), ' — '] : [];
  const box = create(
    'div',
    { className, role: 'note' },
    create('span', { className: `compact-ico glyph ${glyph}`, ariaHidden: 'true' }, icon),
    create('span', { className: 'note-text' }, ...lead, body),
  );
  return list.appendChild(box);
}

/** The box of a text that is a notice, else nothing. A chat shows one compaction box however often it was compacted. */
export function drawNotice(list: HTMLElement, text: string): HTMLElement | undefined {
  if (text.startsWith(COMPACT_MARKER)) {
    const shown = list.querySelector<HTMLElement>('.compact-note');
    return shown ?? appendBox(list, 'compact-note', t('compactTitle'), t('compactNote'));
  }
  const usage = readUsageNote(capForRender(text));
  return usage && appendBox(list, 'usage-note', usage.stamp, usage.body);
}
