/**
 * Brings these children into their order. What stands in its place is not touched, and what moves keeps its focus, its
 * scroll position and its animations. Other children, as a drag's placeholder, are left where they are.
 */
export function arrange(parent: Element, wanted: readonly Element[]): void {
  const ours = new Set(wanted);
  const next = (from: Element | null) => {
    let child = from;
    while (child && !ours.has(child)) child = child.nextElementSibling;
    return child;
  };
  let place = next(parent.firstElementChild);
  for (const child of wanted) {
    if (child === place) {
      place = next(place.nextElementSibling);
      continue;
    }
    const after = place && next(place.nextElementSibling);
    // The one that stands here has moved further down, and is met again there.
    if (child === after) {
      place = next(after.nextElementSibling);
      continue;
    }
    if (child.isConnected && parent.isConnected) parent.moveBefore(child, place);
    else parent.insertBefore(child, place);
  }
}
