import type { HouseId } from '../../catalog/catalog.ts';
import { houseListing } from '../../catalog/catalog.ts';
import type { PickHouse } from '../../catalog/choice.ts';
import type { UsageSnapshot } from '../../records.ts';
import { appModel, MODEL_CATALOG, modelState } from '../models/index.ts';

export const railState = {
  usage: null as UsageSnapshot | null,
  /** The houses that are unfolded while they are not the active one. */
  _railExpanded: new Set<PickHouse>(),
  /** The houses that are folded while they are. */
  _railActiveCollapsed: new Set<PickHouse>(),
};

/** The house of the main model. */
export const activeHouse = (): HouseId | undefined => houseListing(MODEL_CATALOG, appModel())?.id;

export const isUnfolded = (house: PickHouse): boolean =>
  house === activeHouse() ? !railState._railActiveCollapsed.has(house) : railState._railExpanded.has(house);

export function toggleFold(house: PickHouse): void {
  const houses = house === activeHouse() ? railState._railActiveCollapsed : railState._railExpanded;
  if (!houses.delete(house)) houses.add(house);
}

export const pointedModel = (house: PickHouse) =>
  house === activeHouse() ? appModel() : modelState.choice.houseModel(house);

export const houseLabel = (house: HouseId): string => (house === 'openai' ? 'Codex' : MODEL_CATALOG[house].name);
