// The main model, and the model that each house points at. No failure of a turn ever changes either.
import { attempt } from '../../base/answer.ts';
import { parseJsonList } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import { ESFUERZO_FIJO } from '../effort-levels.ts';
import { compara, componentesDe, mejorOpus } from '../mejor-opus.ts';
import type { ModelId } from '../records.ts';
import {
  type Catalog,
  type CatalogHouse,
  defaultOf,
  entryOf,
  type HouseId,
  houseListing,
  marcaOpusPorDefecto,
  opusPorDefecto,
  providerOf,
} from './catalog.ts';
import { deriveModelName } from './id-names.ts';
import { _sinOpenCode, migraModelosOpenCode } from './retired.ts';
import { availableHouses, railOrderLoad, type SignIns } from './signed-in.ts';

const PICK_KEYS = { claude: 'selectedClaudeModel', openai: 'selectedCodexModel', grok: 'selectedGrokModel' } as const;
const OLD_EFFORT_KEYS = ['claudeEffort', 'codexEffort', 'grokEffort'];

/** The houses that remember a pick. */
export type PickHouse = keyof typeof PICK_KEYS;

export interface ChoicePorts {
  storage: KeyValueStorage;
  api: Record<'setModel' | 'setCodexModel' | 'setClaudeModel', (id: ModelId) => void> & {
    setEffort(house: PickHouse, level: string): void;
  };
  isModelExhausted(id: ModelId): boolean;
  unparkModel(id: ModelId): void;
}

export interface ModelChoice {
  /** The model of every turn that has none of its own. */
  readonly selectedModel: ModelId;
  /** The main model in its own house; in another the remembered pick while it is listed, else the default. */
  houseModel(house: PickHouse): ModelId | null;
  /** Lists the models in use, so that a short or failed live list never hides them. */
  ensureSelectedModel(): void;
  /** Marks the highest Opus as the default, and follows it. Called after a catalog pass. */
  aplicaSeleccionModelos(): void;
  /** Leaves a house that `signIns` shows signed out (never without them), then tells the main process everything. */
  repairAndPublish(signIns: SignIns | null): void;
  /** The user's pick for the model's own house; the main model stays. */
  pickInHouse(id: ModelId): void;
  pickMainModel(id: ModelId): void;
}

/** Reads the stored choice, and moves an old Opus that the user never chose up to the highest. */
export function loadModelChoice(catalog: Catalog, ports: ChoicePorts): ModelChoice {
  const { storage, api } = ports;
  migraModelosOpenCode(storage);
  const read = (key: string) => _sinOpenCode(readStored(storage, key)) || null;
  const storedHouses = parseJsonList(readStored(storage, 'userPickedHouses')) ?? [];
  const _userPickedHouse = new Set(storedHouses.filter((house) => typeof house === 'string'));
  const picks = { claude: read(PICK_KEYS.claude), openai: read(PICK_KEYS.openai), grok: read(PICK_KEYS.grok) };
  let selectedModel = read('selectedModel') ?? opusPorDefecto(catalog);
  /** The main model only stands in for one whose house is signed out: the next start returns to the stored one. */
  let _modelSessionOnly = false;

  function publishMain(): void {
    if (!_modelSessionOnly) writeStored(storage, 'selectedModel', selectedModel);
    attempt(() => api.setModel(selectedModel));
  }

  function publishPick(house: HouseId, id: ModelId | null): void {
    if (id && house === 'openai') attempt(() => api.setCodexModel(id));
    if (id && house === 'claude') attempt(() => api.setClaudeModel(id));
  }

  function publishEffort(): void {
    for (const house of Object.keys(PICK_KEYS) as PickHouse[]) attempt(() => api.setEffort(house, ESFUERZO_FIJO));
  }

  function houseModel(house: PickHouse): ModelId | null {
    if (providerOf(selectedModel) === house) return selectedModel;
    return (entryOf(catalog[house], picks[house]) ?? defaultOf(catalog[house].models))?.id ?? null;
  }

  function ensureSelectedModel(): void {
    const house = providerOf(selectedModel);
    if (picks.claude) adopt(catalog.claude, picks.claude);
    if (house) adopt(catalog[house], selectedModel);
  }

  /** Moves an older Opus up to the best one. Never down, so a live list that arrives short moves nothing. */
  function sigueAlMejorOpus(): void {
    if (_userPickedHouse.has('claude')) return;
    const best = mejorOpus(catalog.claude.models.filter(({ id }) => !ports.isModelExhausted(id)));
    if (!best) return;
    if (isOlderOpus(selectedModel, best)) {
      selectedModel = best;
      publishMain();
    }
    if (isOlderOpus(picks.claude, best)) {
      picks.claude = best;
      if (!_modelSessionOnly) writeStored(storage, PICK_KEYS.claude, best);
      publishPick('claude', best);
    }
  }

  function leaveSignedOutHouse(signIns: SignIns): void {
    const available = availableHouses(catalog, signIns);
    if (available.some(({ id }) => id === providerOf(selectedModel))) return;
    const first = railOrderLoad(catalog, storage).find((id) => available.includes(catalog[id]));
    const standIn = first && defaultOf(catalog[first].models)?.id;
    if (!standIn || standIn === selectedModel) return;
    selectedModel = standIn;
    _modelSessionOnly = true;
  }

  function pickInHouse(id: ModelId): void {
    ports.unparkModel(id);
    const house = providerOf(id);
    if (!house) return;
    writeStored(storage, 'userPickedHouses', JSON.stringify([..._userPickedHouse.add(house)]));
    if (house === 'gemini') return;
    picks[house] = id;
    writeStored(storage, PICK_KEYS[house], id);
    publishPick(house, id);
  }

  sigueAlMejorOpus();
  for (const key of OLD_EFFORT_KEYS) writeStored(storage, key, null);
  publishEffort();

  return {
    get selectedModel() {
      return selectedModel;
    },
    houseModel,
    ensureSelectedModel,
    aplicaSeleccionModelos() {
      marcaOpusPorDefecto(catalog);
      sigueAlMejorOpus();
      ensureSelectedModel();
    },
    repairAndPublish(signIns) {
      ensureSelectedModel();
      if (!houseListing(catalog, selectedModel)) selectedModel = opusPorDefecto(catalog);
      if (signIns) leaveSignedOutHouse(signIns);
      publishMain();
      for (const house of ['openai', 'claude'] as const) publishPick(house, houseModel(house));
      publishEffort();
    },
    pickInHouse,
    pickMainModel(id) {
      pickInHouse(id);
      selectedModel = id;
      _modelSessionOnly = false;
      publishMain();
    },
  };
}

function adopt(house: CatalogHouse, id: ModelId): void {
  if (!entryOf(house, id)) house.models.push({ id, name: deriveModelName(id) });
}

function isOlderOpus(id: ModelId | null, than: ModelId): boolean {
  const version = componentesDe(id);
  return version !== null && compara(componentesDe(than) ?? [], version) > 0;
}
