/*
 * Runs the benches one after another on a single shared test kit and prints the figures that each
 * returns. The names are checked against the table first, so a wrong one ends the run before the
 * browser is set up or the kit opened. The table is also the schedule: the names only filter it.
 */
import { benchAgents } from '../test/bench/agents.ts';
import { benchBoard } from '../test/bench/board.ts';
import { benchBridges } from '../test/bench/bridges.ts';
import { benchChats } from '../test/bench/chats.ts';
import { benchConversations } from '../test/bench/conversations.ts';
import { benchCredentials } from '../test/bench/credentials.ts';
import { describe } from '../test/bench/figures.ts';
import { benchFrame } from '../test/bench/frame.ts';
import { benchManager } from '../test/bench/manager.ts';
import { benchPhones } from '../test/bench/phones.ts';
import { benchPlans } from '../test/bench/plans.ts';
import { benchRelay } from '../test/bench/relay.ts';
import { benchReplies } from '../test/bench/replies.ts';
import { benchSaving } from '../test/bench/saving.ts';
import { benchSharing } from '../test/bench/sharing.ts';
import { benchTurns } from '../test/bench/turns.ts';
import { benchWeb } from '../test/bench/web.ts';
import { benchWorkspaces } from '../test/bench/workspaces.ts';
import { openTestKit } from './scratch.ts';
import { setUp } from './setup.ts';

const BENCHES = {
  frame: benchFrame,
  chats: benchChats,
  workspaces: benchWorkspaces,
  board: benchBoard,
  manager: benchManager,
  web: benchWeb,
  sharing: benchSharing,
  credentials: benchCredentials,
  // The agents come before the large stores, whose memory would hide their own.
  agents: benchAgents,
  turns: benchTurns,
  relay: benchRelay,
  conversations: benchConversations,
  replies: benchReplies,
  saving: benchSaving,
  phones: benchPhones,
  plans: benchPlans,
  bridges: benchBridges,
};

/** `npm run bench -- frame` runs one of them. Nothing else should keep the machine busy meanwhile. */
export async function run(names: string[]): Promise<number> {
  // With `in`, a name such as "toString" would pass through the prototype, match no bench below,
  // and end with 0 after measuring nothing.
  const unknown = names.find((name) => !Object.hasOwn(BENCHES, name));
  if (unknown) {
    console.error(`There is no bench ${unknown}, only ${Object.keys(BENCHES).join(', ')}.`);
    return 1;
  }
  const chromium = setUp('testing');
  if (!chromium) return 1;
  const kit = await openTestKit(chromium);
  // The order of the arguments has no effect: `chats frame` still runs frame first. Without names,
  // the whole table runs. Each bench is awaited, so its work does not overlap with the next one's.
  for (const [name, bench] of Object.entries(BENCHES)) {
    if (names.length > 0 && !names.includes(name)) continue;
    console.log(`${name} (medians)`);
    for (const figure of await bench(kit)) console.log(`  ${describe(figure)}`);
  }
  return 0;
}
