// The models that the page offers: for each house a curated list, united with the live one once that arrives.
import { textOf } from '../../base/json.ts';
import { mejorOpus, OPUS_RESPALDO } from '../mejor-opus.ts';
import type { ModelEntry, ModelId } from '../records.ts';
import { deriveDisplayName, deriveModelName } from './id-names.ts';

export type HouseId = 'claude' | 'openai' | 'gemini' | 'grok';

export interface CatalogModel extends ModelEntry {
  name: string;
}

export interface CatalogHouse {
  readonly id: HouseId;
  readonly name: string;
  /** Replaced whole by each live list. */
  models: CatalogModel[];
}

/** The order of the keys is the order of the houses. */
export type Catalog = Readonly<Record<HouseId, CatalogHouse>>;

export const CURATED: Record<HouseId, readonly CatalogModel[]> = {
  claude: [
    { id: 'claude-opus-5', name: 'Opus 5', default: true },
    { id: 'claude-fable-5-1', name: 'Fable 5.1' },
    { id: 'claude-opus-4-8', name: 'Opus 4.8' },
    { id: 'claude-fable-5', name: 'Fable 5' },
    { id: 'claude-opus-4-7', name: 'Opus 4.7' },
    { id: 'claude-sonnet-4-6', name: 'Sonnet 4.6' },
    { id: 'claude-haiku-4-5', name: 'Haiku 4.5' },
  ],
  // Only what a ChatGPT subscription can use; any other model arrives with the live list once it can.
  openai: [
    { id: 'gpt-5.5', name: 'GPT-5.5', default: true },
    { id: 'gpt-5.4', name: 'GPT-5.4' },
    { id: 'gpt-5.4-mini', name: 'GPT-5.4 Mini' },
  ],
  gemini: [],
  grok: [
    { id: 'grok:grok-4.5', name: 'Grok 4.5', default: true },
    { id: 'grok:grok-4.1-fast', name: 'Grok 4.1 Fast' },
    { id: 'grok:grok-code-fast-1', name: 'Grok Code Fast 1' },
  ],
};

export function createCatalog(): Catalog {
  const house = (id: HouseId, name: string) => ({ id, name, models: unionModels([], CURATED[id]) });
  const catalog = {
    claude: house('claude', 'Claude'),
    openai: house('openai', 'OpenAI'),
    gemini: house('gemini', 'Gemini'),
    grok: house('grok', 'Grok'),
  };
  marcaOpusPorDefecto(catalog);
  return catalog;
}

export const housesOf = (catalog: Catalog): CatalogHouse[] => Object.values(catalog);

export const entryOf = (house: CatalogHouse, id: unknown) => house.models.find((model) => model.id === id);

export const houseListing = (catalog: Catalog, id: unknown) => housesOf(catalog).find((house) => entryOf(house, id));

export const defaultOf = (models: readonly CatalogModel[]): CatalogModel | undefined =>
  models.find((model) => model.default) ?? models[0];

/** Narrower than the main process's `providerForModel`: an id that is not known has no house here. */
export function providerOf(id: ModelId | null | undefined): HouseId | null {
  if (typeof id !== 'string') return null;
  if (/^claude/i.test(id)) return 'claude';
  if (/^gemini:/i.test(id)) return 'gemini';
  if (/^grok:/i.test(id)) return 'grok';
  return /^(?:gpt|chatgpt|o\d)/i.test(id) ? 'openai' : null;
}

/** Curated models keep their place even when the live list omits them; new ones follow, and live names win. */
export function unionModels(live: readonly ModelEntry[], curated: readonly CatalogModel[]): CatalogModel[] {
  const names = new Map(curated.map(({ id, name }) => [id, name]));
  for (const { id, name } of live) names.set(id, name || names.get(id) || deriveModelName(id));
  const defaultId = (defaultOf(curated) ?? live[0])?.id;
  return Array.from(names, ([id, name]) => ({ id, name, default: id === defaultId }));
}

export const opusPorDefecto = (catalog: Catalog): ModelId => mejorOpus(catalog.claude.models, OPUS_RESPALDO);

export function marcaOpusPorDefecto({ claude }: Catalog): void {
  const best = mejorOpus(claude.models);
  if (best) for (const model of claude.models) model.default = model.id === best;
}

/** A text that differs whenever a list of the catalog would read differently. */
export function catalogFirma(catalog: Catalog): string {
  return housesOf(catalog)
    .map(({ models }) => models.map(({ id, name }) => `${id}\u0001${name}`).join(','))
    .join('|');
}

/** The model's name, without its house. */
export function modelName(catalog: Catalog, id: ModelId | null | undefined): string {
  const house = houseListing(catalog, id);
  return (house && entryOf(house, id)?.name) || deriveModelName(textOf(id)) || deriveModelName(opusPorDefecto(catalog));
}

/** The model's name, with its house in front. */
export function modelDisplayName(catalog: Catalog, id: ModelId | null | undefined): string {
  const house = houseListing(catalog, id);
  return house ? `${house.name} ${modelName(catalog, id)}` : deriveDisplayName(textOf(id));
}
