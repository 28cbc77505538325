// The board's document without a window: chosen at the start, saved, adopted, undone, and rid of deleted cards.
import { kbNormalize } from '../live/normalize.ts';
import { createAdoption } from './adoption/index.ts';
import { createDeletion } from './deletion/index.ts';
import { createPlanning } from './planned.ts';
import type { SessionCore, SessionParts, SessionPorts } from './ports.ts';
import { createPurges } from './purge/index.ts';
import { createSaves } from './saves/index.ts';
import { createStart } from './start/index.ts';
import { createSessionState, type LiveBoard, type SessionState } from './state.ts';
import { createUndo } from './undo/index.ts';

export interface BoardSession extends SessionParts {
  readonly live: LiveBoard;
  readonly state: SessionState;
}

/** The live board is a fresh one until `restauraTableroDelDisco`. */
export function createBoardSession(ports: SessionPorts): BoardSession {
  const live: LiveBoard = { KB: kbNormalize(null, ports.clock) };
  const core: SessionCore = { ...ports, live, state: createSessionState(), parts: {} as SessionParts };
  const parts = Object.assign(
    core.parts,
    createSaves(core),
    createAdoption(core),
    createUndo(core),
    createPurges(core),
    createDeletion(core),
    createPlanning(core),
    createStart(core),
  );
  return Object.assign(parts, { live, state: core.state });
}
