// Finds and opens the panels of agents for their cards. What the user has in front stays as it is.
import { allLivePanels, hostOf } from '../../conversations/page/index.ts';
import type { Agents } from '../ports.ts';

export const agents: Agents = {
  async open(convId) {
    const panel = allLivePanels().find((live) => live.convId === convId);
    return panel && hostOf(panel);
  },
  claim: () => undefined,
};
