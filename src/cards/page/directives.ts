import { boardView, session } from '../../board/page/index.ts';
import { type ChatPanel, ownPanels } from '../../conversations/page/index.ts';
import type { Directive } from '../../outcome/reply-outcome.ts';
import { panelWorkspace } from '../../workspaces/page/index.ts';
import { addCardDirective, kanbanContext } from '../directives/index.ts';
import { cardPorts } from './ports.ts';

/**
 * The directives on cards. None completes one: who is done with a card says so in its reply, and the outcome of its
 * turn completes it.
 */
export const cardDirectives: readonly Directive[] = [
  addCardDirective(() => ({
    ...cardPorts(),
    addPlanned: session.addPlanned,
    workspaceOf(agent) {
      const panel = agent.panel as ChatPanel;
      return (!ownPanels().includes(panel) && panelWorkspace(panel)) || undefined;
    },
  })),
];

/** What the manager's turns are told of the board. */
export const buildKanbanContext = (): string => kanbanContext(session.live.KB, boardView);
