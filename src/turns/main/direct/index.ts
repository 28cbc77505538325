// The road without a CLI: the main process is the agent, in a tool loop against the Messages API.
import type { MainContext } from '../../../bridge/main/context.ts';
import type { Road } from '../turn.ts';
import { _turnoAnthropic } from './loop.ts';
import type { DirectPorts } from './ports.ts';
import { createTools } from './tools/index.ts';

export type { DirectPorts };

export interface DirectRoad {
  /** Runs a turn of an OAuth session, and never a pass that must not write. The caller starts the worked-time clock. */
  runTurnAnthropic: Road;
}

export function createDirectRoad(context: MainContext, ports: DirectPorts): DirectRoad {
  const runTool = createTools(context, ports);
  return { runTurnAnthropic: (turn) => _turnoAnthropic(context, ports, runTool, turn) };
}
