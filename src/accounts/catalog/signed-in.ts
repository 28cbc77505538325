import { parseJsonList } from '../../base/json.ts';
import { type KeyValueStorage, readStored } from '../../base/storage.ts';
import type { AuthInfo } from '../records.ts';
import { type Catalog, type CatalogHouse, type HouseId, housesOf } from './catalog.ts';

/** The page's copy of `auth:info`; empty until the first answer. */
export type SignIns = Partial<AuthInfo>;

/** The newest answer. Where it says nothing of a house, what was heard of that before holds. */
export function latestSignIns(before: SignIns, { claude, ...others }: SignIns): SignIns {
  return { claude: claude?.unknown ? (before.claude ?? claude) : claude, ...others };
}

function isSignedIn(signIns: SignIns, house: HouseId): boolean {
  if (house === 'claude') return signIns.claude?.loggedIn !== false || signIns.claude.unknown === true;
  if (house === 'gemini') return false;
  return signIns[house === 'openai' ? 'codex' : house]?.loggedIn === true;
}

/** The houses that are signed in and have a model to offer, in the catalog's order. */
export function availableHouses(catalog: Catalog, signIns: SignIns): CatalogHouse[] {
  return housesOf(catalog).filter(({ id, models }) => models.length > 0 && isSignedIn(signIns, id));
}

/** Every house once, in the user's order. */
export function railOrderLoad(catalog: Catalog, storage: KeyValueStorage): HouseId[] {
  const all = housesOf(catalog).map(({ id }) => id);
  const stored = parseJsonList(readStored(storage, 'railOrder')) ?? [];
  return [...new Set([...stored.flatMap((entry) => all.filter((id) => id === entry)), ...all])];
}
