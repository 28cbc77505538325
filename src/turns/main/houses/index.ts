// A turn of one model: its house is chosen by the model's id.
import { isClaudeModel } from '../../../agents/main/claude/cli-args.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { CliRoad } from '../turn.ts';
import { runClaudeTurn } from './claude.ts';
import { createCodexChains, runCodexTurn } from './codex.ts';
import { nnEnforce } from './cross-review.ts';
import { runGrokTurn, runMuseTurn } from './isolated.ts';
import type { HousesPorts } from './ports.ts';

export type { HousesPorts } from './ports.ts';

export interface Houses {
  /** Runs a turn; call it in the turn's credential scope. On Claude and Codex it also sees to a mandated review. */
  run: CliRoad;
}

export function createHouses(context: MainContext, ports: HousesPorts): Houses {
  const inChain = createCodexChains();

  return {
    async run(turn, prompt) {
      const { model = '' } = turn;
      if (model.startsWith('grok:')) return runGrokTurn(context, ports, turn, prompt);
      if (model.startsWith('meta:')) return runMuseTurn(context, ports, turn, prompt);
      if (!model || isClaudeModel(model) || ports.compat.casaCompat(model)) {
        return nnEnforce(ports, 'claude', turn, prompt, await runClaudeTurn(context, ports, turn, prompt));
      }
      const outcome = await inChain(turn, () => runCodexTurn(context, ports, turn, prompt));
      return nnEnforce(ports, 'codex', turn, prompt, outcome);
    },
  };
}
