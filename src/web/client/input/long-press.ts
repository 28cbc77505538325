// A finger that rests asks for the menu of what is under it. Some phones tell that by themselves, others never do.

/** How long the finger has to rest: longer than for phones that tell it by themselves. */
const REST = 650;
/** How far it may move, in px: as far as a finger trembles. */
const MOVED = 10;

export function tellLongPress(host: HTMLElement): void {
  let begun: PointerEvent | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** True once the menu was asked for. Lifting the finger is no click any more. */
  let hasAsked = false;

  function ask({ target, clientX, clientY }: PointerEvent): void {
    const place = { clientX, clientY, button: 2, bubbles: true, cancelable: true };
    hasAsked = !target?.dispatchEvent(new MouseEvent('contextmenu', place));
  }

  function forget(): void {
    clearTimeout(timer);
    begun = undefined;
  }

  host.addEventListener(
    'pointerdown',
    (event) => {
      forget();
      hasAsked = false;
      if (event.pointerType !== 'touch' || !event.isPrimary) return;
      begun = event;
      timer = setTimeout(ask, REST, event);
    },
    true,
  );
  document.addEventListener(
    'pointermove',
    ({ clientX, clientY }) => {
      if (begun && Math.hypot(clientX - begun.clientX, clientY - begun.clientY) > MOVED) forget();
    },
    true,
  );
  for (const type of ['pointerup', 'pointercancel', 'contextmenu'] as const) {
    document.addEventListener(type, forget, true);
  }
  document.addEventListener('touchend', (event) => hasAsked && event.preventDefault(), { passive: false });
}
