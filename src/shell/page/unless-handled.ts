/**
 * Runs `act` once the page's own listeners have had the event and left it alone; of two callers, the first acts first.
 * For a listener that is the window's first. Where the page stops the event so that no later listener hears of it,
 * `act` runs after the event, too late to prevent what the browser does.
 */
export function unlessHandled(event: Event, act: () => void): void {
  const done = new AbortController();
  function finish(): void {
    if (done.signal.aborted) return;
    done.abort();
    if (!event.defaultPrevented) act();
  }
  for (const target of event.composedPath()) {
    for (const capture of [true, false]) {
      const isLast = () => event.cancelBubble || (target === window && !capture);
      const options = { capture, passive: false, signal: done.signal };
      target.addEventListener(event.type, (seen) => seen === event && isLast() && finish(), options);
    }
  }
  setTimeout(finish);
}
