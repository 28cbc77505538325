/*
 * Shows a note about an update that could not be installed, with a download button if there is a
 * page for it, and reports back that the note is visible.
 */
import { attemptAsync } from '../../base/answer.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { create } from '../../ui/page/index.ts';
import type { StuckUpdate } from '../channels.ts';
import { texts } from './texts.ts';

/** An update that this copy cannot install. It stays until the user closes it. */
export function showStuckUpdate(api: PageContext['api'], { version, lacksRoom, page }: StuckUpdate): void {
  if (!version) return;
  const shown = document.getElementById('updStuck');
  // At most one note exists. The same version keeps its note as it is, and another version
  // replaces it.
  if (shown?.dataset.version !== version) {
    shown?.remove();
    const banner = create('div', { id: 'updStuck', className: 'passing-note' });
    banner.dataset.version = version;
    banner.setAttribute('role', 'status');
    const open = create('button', { type: 'button', className: 'btn' }, texts.download);
    open.addEventListener('click', () => attemptAsync(() => api.openExternal(page)));
    const close = create('button', { type: 'button', className: 'btn quiet', ariaLabel: texts.hide }, '✕');
    close.addEventListener('click', () => banner.remove());
    const why = lacksRoom ? texts.lacksRoom(version) : texts.stuck(version);
    banner.append(page ? `${why} ${texts.fetchIt}` : why);
    // Without a page there is nothing to open, so only the closing button is added.
    banner.append(...(page ? [open] : []), close);
    document.body.append(banner);
  }
  // Also reported when the note was there already.
  api.updateStuckShown(version);
}
