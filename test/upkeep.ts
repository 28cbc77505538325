import type { Upkeep } from '../src/agents/main/programs/index.ts';

/** A scratch world has only stand-ins: nothing is installed or updated there unless a test asks for it. */
export function restUpkeep({ programs }: { programs: { upkeep: Upkeep } }): void {
  const rest = async () => {};
  const resting: Upkeep = { autoUpdateCodex: rest, autoUpdateClaude: rest, autoUpdateGrok: rest, warmRuntime: rest };
  Object.assign(programs.upkeep, resting);
}
