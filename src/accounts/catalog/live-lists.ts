// A catalog pass asks the main process for the live list of each house.
import { attemptAsync } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';
import { MINUTE } from '../../base/durations.ts';
import { recordsOf, textOf } from '../../base/json.ts';
import type { ModelEntry } from '../records.ts';
import { type Catalog, CURATED, catalogFirma, type HouseId, unionModels } from './catalog.ts';

const CATALOG_TTL_OK = 10 * MINUTE;
const CATALOG_TTL_VACIO = MINUTE;
/** The most short waits in a row: a house that never answers must not cost a question a minute for ever. */
const CATALOG_VACIO_MAX = 5;

export interface LiveListPorts {
  api: Record<'codexModels' | 'grokModels' | 'claudeModels', () => Promise<ModelEntry[]>>;
  clock: Clock;
  /** Puts the models in use back into the lists that were replaced. */
  ensureSelectedModel(): void;
}

export type CatalogPass = () => Promise<{ changed: boolean }>;

/** Makes the catalog pass. Callers share one that runs, and soon after it nothing is asked. Never rejects. */
export function createCatalogPass(catalog: Catalog, { api, clock, ensureSelectedModel }: LiveListPorts): CatalogPass {
  let nextPassAt = 0;
  let incompleteInARow = 0;
  let running: ReturnType<CatalogPass> | undefined;

  async function takeLiveList(house: HouseId, ask: () => Promise<unknown>): Promise<boolean> {
    const live = recordsOf(await attemptAsync(ask))
      .map(({ id, name }) => ({ id: textOf(id), name: textOf(name) }))
      .filter(({ id }) => id);
    if (live.length === 0) return false;
    catalog[house].models = unionModels(live, CURATED[house]);
    // At once, or the model in use would be missing from its list while the next house answers.
    ensureSelectedModel();
    return true;
  }

  async function pass(): ReturnType<CatalogPass> {
    const before = catalogFirma(catalog);
    const arrived = [
      await takeLiveList('openai', () => api.codexModels()),
      await takeLiveList('grok', () => api.grokModels()),
      await takeLiveList('claude', () => api.claudeModels()),
    ];
    ensureSelectedModel();
    incompleteInARow = arrived.includes(false) ? incompleteInARow + 1 : 0;
    const soon = incompleteInARow > 0 && incompleteInARow <= CATALOG_VACIO_MAX;
    nextPassAt = clock.now() + (soon ? CATALOG_TTL_VACIO : CATALOG_TTL_OK);
    return { changed: catalogFirma(catalog) !== before };
  }

  return async () => {
    if (!running && clock.now() < nextPassAt) return { changed: false };
    running ??= pass().finally(() => {
      running = undefined;
    });
    return running;
  };
}
