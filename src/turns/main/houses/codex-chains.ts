// The Codex turns of one chat run one after another, so that two never drive one thread.
import { mayGoOnAfter } from '../stops.ts';
import { stopped, type Turn, type TurnOutcome } from '../turn.ts';

export type InChain = (turn: Turn, run: () => Promise<TurnOutcome>) => Promise<TurnOutcome>;

export function createCodexChains(): InChain {
  const codexTurnLocks = new Map<string, Promise<unknown>>();

  return ({ convId, reqId }, run) => {
    if (!convId) return run();
    const earlier = codexTurnLocks.get(convId);
    const outcome = earlier
      ? mayGoOnAfter(reqId, earlier).then((mayGoOn) => (mayGoOn ? run() : stopped({ safeToReplay: true })))
      : run();
    // A turn that is stopped while it waits ends before the earlier ones do.
    const end = Promise.allSettled([earlier, outcome]).then(() => {
      if (codexTurnLocks.get(convId) === end) codexTurnLocks.delete(convId);
    });
    codexTurnLocks.set(convId, end);
    return outcome;
  };
}
