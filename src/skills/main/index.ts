import type { MainContext } from '../../bridge/main/context.ts';
import { registerSkillChannels } from './handlers.ts';
import { registerWatch } from './watch.ts';

export { ensureGlobalSkills, ensureWorkspaceSkills, importaSkillsAGlobal } from './library.ts';

export { movableSkills } from './migrate.ts';
export { foreignSkills, seedBundledSkills } from './seeding.ts';
export { untracked } from './tracked.ts';

export function register(context: MainContext): void {
  registerSkillChannels(context);
  registerWatch(context);
}
