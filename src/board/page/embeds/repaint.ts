import { kbCardAnywhere } from '../../live/general.ts';
import { kbRefreshRunIndicator } from '../card/element.ts';
import { openPass } from '../card/pass.ts';
import { outside, session } from '../outside.ts';
import { cardElements, isBoardShown } from '../view/shown.ts';
import { kbSyncEmbeds } from './embed.ts';

let isDue = false;

function repaint(): void {
  kbSyncEmbeds();
  if (!isBoardShown()) return;
  const pass = openPass();
  for (const [cardId, element] of cardElements()) {
    kbRefreshRunIndicator(element, kbCardAnywhere(session.live.KB, cardId), pass);
  }
}

/** Brings embeds, run indicators and agent pills up to date in the next frame, however often it is asked. */
export function refreshKbAgentPills(): void {
  if (isDue) return;
  isDue = true;
  requestAnimationFrame(() => {
    isDue = false;
    outside.cards.inOnePass(repaint);
  });
}
