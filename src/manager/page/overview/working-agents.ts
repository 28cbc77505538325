// Tells the manager, who may be asked for it, which agents work.
import { isAgentWorking } from '../../../board/page/index.ts';
import { convOf } from '../../../conversations/page/index.ts';
import { wsAgentIds } from '../../../turns/page/index.ts';
import { workspaceState } from '../../../workspaces/page/index.ts';
import { workingAgentsLine } from '../../overview/working-agents.ts';

export function buildWorkingAgentsContext(): string {
  const working = workspaceState.WORKSPACES.flatMap((workspace) =>
    wsAgentIds(workspace)
      .filter(isAgentWorking)
      .map((convId) => ({ chat: convOf(convId), workspace: workspace.name })),
  );
  return workingAgentsLine(working);
}
