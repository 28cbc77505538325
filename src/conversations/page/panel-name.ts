// A panel has no title bar: its name is the composer's placeholder, and a badge tells that its chat is shared.
import { attempt } from '../../base/answer.ts';
import { create, t } from '../../ui/page/index.ts';
import type { ChatPanel } from './panel.ts';
import type { ShareView } from './ports.ts';
import { chatState } from './state.ts';

export type NamedPanel = Pick<ChatPanel, 'el' | 'input' | 'convId' | '_pendingTitle'>;

export interface PanelNamePorts {
  share: Pick<ShareView, 'shareOf' | 'shareInfoModal'>;
  allLivePanels(): NamedPanel[];
}

let ports: PanelNamePorts;

export function start(given: PanelNamePorts): void {
  ports = given;
}

function shareBadge(convId: string): HTMLElement {
  const badge = create(
    'button',
    { type: 'button', className: 'p-share', title: 'Este chat está compartido — pulsa para ver con quién' },
    '↔ compartido',
  );
  badge.addEventListener('click', (event) => {
    event.stopPropagation();
    ports.share.shareInfoModal(convId);
  });
  return badge;
}

export function paintSharePill({ el, convId }: NamedPanel): void {
  attempt(() => {
    el.querySelector('.p-share')?.remove();
    if (convId && ports.share.shareOf(convId)) el.append(shareBadge(convId));
  });
}

export function repaintSharePills(): void {
  for (const panel of ports.allLivePanels()) paintSharePill(panel);
}

const dropAgentName = ({ el }: NamedPanel) => el.querySelector('.agent-name')?.remove();

export function dropLegacyAgentNames(): void {
  for (const panel of ports.allLivePanels()) dropAgentName(panel);
}

export function updatePlaceholder(panel: NamedPanel): void {
  paintSharePill(panel);
  const title = chatState.conversations.find(({ id }) => id === panel.convId)?.title;
  panel.input.placeholder = title || panel._pendingTitle || t('ask');
  dropAgentName(panel);
}
