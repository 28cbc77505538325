// Which houses the rail shows, from the top.
import type { HouseId } from '../../catalog/catalog.ts';
import type { PickHouse } from '../../catalog/choice.ts';

/** The houses in their order, with the active one first, whatever its place. Gemini has nobody to sign in with. */
export function shownHouses(order: readonly HouseId[], active: HouseId | undefined): PickHouse[] {
  const rest = order.filter((id) => id !== active);
  return (active ? [active, ...rest] : rest).filter((id) => id !== 'gemini');
}

/** The order after a drop: on the active house, or on the upper or the lower half of another. */
export function orderAfterDrop(
  order: readonly HouseId[],
  dropped: HouseId,
  on: HouseId,
  place: 'active' | 'upper' | 'lower',
): HouseId[] {
  const rest = order.filter((id) => id !== dropped);
  const at = place === 'active' ? 0 : rest.indexOf(on) + (place === 'lower' ? 1 : 0);
  return rest.toSpliced(at, 0, dropped);
}
