// What page storage holds of the data root that is open, and which root that is.
import { parseJson, recordOf, textOf } from '../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import type { RootAtStart, RootState } from './channels.ts';

/** The key that tells whose state page storage holds. A copy has it too, but there it is another profile's. */
export const ROOT_STATE = 'zuvRootState';

/** The key in page storage that holds the time of the export whose state it took over. */
export const RESTORED_AT = 'zuvStateRestoredAt';

const LOOK = [
  ...['lang', 'font', 'uiFont', 'size', 'leading', 'bg', 'surface', 'textColor', 'accent'],
  ...['apUndo', 'apRedo', 'profiles', 'shortcuts', 'fixBlueText1'],
];

const MODELS = [
  ...['selectedModel', 'selectedClaudeModel', 'selectedCodexModel', 'selectedGeminiModel', 'selectedGrokModel'],
  ...['claudeEffort', 'codexEffort', 'grokEffort', 'userPickedHouses', 'railOrder', 'lastMainModel', 'mainModelNews'],
  ...['zuvModel', 'loopChatModel', 'subtaskModel', 'subtaskTasks', 'modelosAgentesRestablecidos1530'],
];

/** The user's rules for all agents, and what was done with the skills that others have sent him. */
const WORDS = ['nonneg', 'skillInstalled', 'skillAccepted'];

/**
 * The keys that go with the user into every data root. What is not among them belongs to the root: a setting that is
 * forgotten here comes back with its root, but a queue would run on the files of another.
 */
const OF_USER = new Set([ROOT_STATE, ...LOOK, ...MODELS, ...WORDS]);

export const isOfRoot = (key: string) => !OF_USER.has(key);

/** Copies of the root's board and layout, which lie on its disk, and what tells how old they are. */
export const ON_DISK = [
  ...['kanban', 'kanbanHash', 'kanbanOnDisk'],
  ...['workspaces', 'activeWorkspace', 'zuvUiRev', 'zuvUiDoc', 'zuvUiHash'],
];

/** What page storage holds of the open data root. */
export function rootStateIn(storage: KeyValueStorage): RootState {
  const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '').filter(isOfRoot);
  return Object.fromEntries(keys.map((key) => [key, readStored(storage, key)]));
}

/** What an earlier version calls a data root: an export copy by the time of its export, and all others "". */
export const formerNameOf = ({ exportedAt }: RootAtStart) => String(exportedAt ?? '');

/** What lies under `ROOT_STATE`. */
export interface Place {
  /** The id of the data root whose state page storage holds. Nothing where an earlier version has left it. */
  id?: string;
  /** What an earlier version calls that root. */
  of: string;
  /** Whose state waits in the profile, by the same names. Once the state itself stood here. */
  aside: Record<string, unknown>;
}

export function placeIn(storage: KeyValueStorage): Place {
  const { id, of, aside } = recordOf(parseJson(readStored(storage, ROOT_STATE)));
  return {
    id: textOf(id) || undefined,
    of: typeof of === 'string' ? of : (readStored(storage, RESTORED_AT) ?? ''),
    aside: recordOf(aside),
  };
}

export const writePlace = (storage: KeyValueStorage, place: Place) =>
  writeStored(storage, ROOT_STATE, JSON.stringify(place));
