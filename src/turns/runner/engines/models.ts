import { type HouseId, providerOf } from '../../../accounts/catalog/catalog.ts';
import type { CliHouse, ModelId } from '../../../accounts/records.ts';
import { attemptAsync } from '../../../base/answer.ts';
import type { Api } from '../../../bridge/api.ts';

const ENGINES: Record<HouseId, CliHouse | null> = { claude: 'claude', openai: 'codex', grok: 'grok', gemini: null };

/** The house whose program runs the model, as the main process names it. */
export function casaDeMotor(model: ModelId): CliHouse | null {
  const house = providerOf(model);
  return house && ENGINES[house];
}

/** The id without its house, since lists name models with and without it. */
const bareId = (id: ModelId) => id.replace(/^(?:grok|codex):/i, '');

/** Whether its house still offers the model. No model is given up without proof. */
export async function listadoFresco(api: Api, model: ModelId): Promise<boolean> {
  const house = casaDeMotor(model);
  const answer = house && (await attemptAsync(() => api.modelsFresh(house)));
  if (!answer?.ok || answer.ids.length === 0) return true;
  return answer.ids.map(bareId).includes(bareId(model));
}
