// The list that the page offers: what a leased account may use, then what the Grok CLI knows besides.
import type { GrokAccount } from '../../../../accounts/main/ports.ts';
import type { ModelEntry } from '../../../../accounts/records.ts';
import { messageOf } from '../../../../base/answer.ts';
import type { Clock } from '../../../../base/clock.ts';
import { MINUTE } from '../../../../base/durations.ts';
import type { GrokHousePorts } from './index.ts';

/**
 * A list with entries is kept for ten minutes, an empty one for a single minute, so that a source
 * which had nothing to offer is soon asked again.
 */
const GROK_MODELS_TTL_OK = 10 * MINUTE;
const GROK_MODELS_TTL_VACIO = MINUTE;

/** Makes the listing. Callers that overlap share one. Never rejects. */
export function createGrokModels(
  clock: Clock,
  { models, subscriptionModels }: Pick<GrokAccount, 'models' | 'subscriptionModels'>,
  { noteModels }: Pick<GrokHousePorts, 'noteModels'>,
): () => Promise<ModelEntry[]> {
  let _grokModels = { list: [] as ModelEntry[], until: 0 };
  // Set only while a listing runs.
  let _grokModelsEnVuelo: Promise<ModelEntry[]> | undefined;

  async function listModels(): Promise<ModelEntry[]> {
    const table = new Map<string, ModelEntry>();
    // Both sources are asked at the same time, but the leased account's entries come first in the
    // flattened list. If both offer an id, its entry is the one kept, in its place.
    for (const model of (await Promise.all([subscriptionModels(), models()])).flat())
      if (!table.has(model.id)) table.set(model.id, model);
    const list = [...table.values()];
    // The time counts from when both answers are in, not from the call.
    _grokModels = { list, until: clock.monotonic() + (list.length > 0 ? GROK_MODELS_TTL_OK : GROK_MODELS_TTL_VACIO) };
    try {
      // The list is stored already, and a throw here is only logged, so the callers still get
      // their models.
      noteModels(list);
    } catch (failure) {
      console.error('[grok] vigía de ids nuevos:', messageOf(failure));
    }
    return list;
  }

  return async () => {
    if (clock.monotonic() < _grokModels.until) return _grokModels.list;
    // Cleared when the listing settles, whatever its outcome. Otherwise later callers would get
    // this same promise again after the list has expired.
    _grokModelsEnVuelo ??= listModels().finally(() => {
      _grokModelsEnVuelo = undefined;
    });
    return _grokModelsEnVuelo;
  };
}
