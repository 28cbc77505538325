// What each turn of the manager is told of workspaces, agents and board.
import { buildKanbanContext } from '../../../cards/page/index.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';
import { buildWorkspacesContext, turnContext } from '../../../turns/page/index.ts';
import { buildWorkingAgentsContext } from '../overview/working-agents.ts';

export const managerContext = async (panel: ChatPanel): Promise<string> =>
  `${await turnContext(panel)}\n\n${buildWorkspacesContext()}${buildWorkingAgentsContext()}${buildKanbanContext()}`;
