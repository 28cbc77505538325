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
  /** The user's main model while its house is signed out, and another one stands in for it. */
  readonly replacedModel: ModelId | null;
  /** The main model in its own house; in another the remembered pick while it is listed, else the default. */
  houseModel(house: PickHouse): ModelId | null;
  /** Lists the models in use, so that a short or failed live list never hides them. */
  ensureSelectedModel(): void;
  /** Marks the highest Opus as the default, and follows it. Called after a catalog pass. */
  aplicaSeleccionModelos(): void;
  /**
   * Leaves a house that `signIns` shows signed out (never without them), and returns to it once it is signed in. Then
   * tells the main process everything.
   */
  repairAndPublish(signIns: SignIns | null): void;
  /** Returns to the user's main model: no house needs a sign-in now. */
  endStandIn(): void;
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
  /** What the main model stands in for. It stays the stored one. */
  let replacedModel: ModelId | null = null;

  function publishMain(): void {
    if (!replacedModel) writeStored(storage, 'selectedModel', selectedModel);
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
      if (!replacedModel) writeStored(storage, PICK_KEYS.claude, best);
      publishPick('claude', best);
    }
  }

  function endStandIn(): void {
    selectedModel = replacedModel ?? selectedModel;
    replacedModel = null;
    // A live list may have come without it.
    ensureSelectedModel();
  }

  function followSignIns(signIns: SignIns): void {
    const available = availableHouses(catalog, signIns);
    const isAvailable = (id: ModelId | null) => available.some((house) => house.id === providerOf(id));
    if (isAvailable(replacedModel)) endStandIn();
    if (isAvailable(selectedModel)) return;
    const first = railOrderLoad(catalog, storage).find((id) => available.includes(catalog[id]));
    const standIn = first && defaultOf(catalog[first].models)?.id;
    if (!standIn || standIn === selectedModel) return;
    replacedModel ??= selectedModel;
    selectedModel = standIn;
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
    get replacedModel() {
      return replacedModel;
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
      if (signIns) followSignIns(signIns);
      publishMain();
      for (const house of ['openai', 'claude'] as const) publishPick(house, houseModel(house));
      publishEffort();
    },
    endStandIn,
    pickInHouse,
    pickMainModel(id) {
      pickInHouse(id);
      selectedModel = id;
      replacedModel = null;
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
