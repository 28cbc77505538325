// A panel has no title bar: its name is the composer's placeholder, and a badge tells that its chat is shared.
import { attempt } from '../../base/answer.ts';
import { create, t } from '../../ui/page/index.ts';
import { convOf, isSharedChat } from './panels/chat-index.ts';
import { allLivePanels } from './panels/live-panels.ts';
import { outside } from './panels/outside.ts';
import type { ChatPanel } from './panels/panel.ts';

/**
 * Only the fields that naming needs, so a caller need not have a whole panel.
 */
export type NamedPanel = Pick<ChatPanel, 'el' | 'messages' | 'input' | 'convId' | '_pendingTitle'>;

function shareBadge(convId: string): HTMLElement {
  const badge = create(
    'button',
    { type: 'button', className: 'p-share', title: 'Este chat está compartido — pulsa para ver con quién' },
    '↔ compartido',
  );
  badge.addEventListener('click', (event) => {
    // Otherwise the click would go on to the handlers of the panel around the badge.
    event.stopPropagation();
    outside.share.shareInfoModal(convId);
  });
  return badge;
}

function paintSharePill({ el, convId }: NamedPanel): void {
  attempt(() => {
    // Removing first keeps a repeated call at one badge, and takes it away once the chat is no
    // longer shared.
    el.querySelector('.p-share')?.remove();
    if (convId && isSharedChat(convId)) el.prepend(shareBadge(convId));
  });
}

/**
 * Needed whenever sharing changes, since a badge does not follow that by itself.
 */
export function repaintSharePills(): void {
  for (const panel of allLivePanels()) paintSharePill(panel);
}

const dropAgentName = ({ el }: NamedPanel) => el.querySelector('.agent-name')?.remove();

export function dropLegacyAgentNames(): void {
  for (const panel of allLivePanels()) dropAgentName(panel);
}

export function updatePlaceholder(panel: NamedPanel): void {
  paintSharePill(panel);
  // The chat's title comes before the pending one, so "Informe" replaces "A + B"; an empty title
  // falls through to the next.
  const name = convOf(panel.convId)?.title || panel._pendingTitle;
  panel.input.placeholder = name || t('ask');
  panel.messages.ariaLabel = name || t('newChat');
  dropAgentName(panel);
}
