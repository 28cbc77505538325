import type { Target } from './browser.ts';

export interface Size {
  width: number;
  height: number;
}

export interface Looks {
  /** Written as #rrggbb. */
  backgroundColor: string;
  appear: 'maximized' | 'hidden' | Size;
  backgroundThrottling: boolean;
}

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/** The window on the desktop. What is asked before it exists is carried out when it does. */
export interface Frame {
  attach(target: Target): void;
  show(): void;
  hide(): void;
  focus(): void;
  maximize(): void;
  setContentSize(size: Size): void;
  /** Whether the window is on the desktop. After `hide` it is not, until `show` or until the user brings it back. */
  isShown(): boolean;
  seenAgain(): void;
}

function colourOf(hex: string) {
  const [r, g, b] = [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16));
  return { r, g, b };
}

/** Keeps a window's state on the desktop. Chromium cannot take a window off it, so a hidden one is a minimized one. */
export function createFrame({ appear, backgroundColor, backgroundThrottling }: Looks): Frame {
  let target: Target | undefined;
  let contentSize: Size | undefined;
  let shown = appear !== 'hidden';
  let whenShown: State = appear === 'maximized' ? 'maximized' : 'normal';
  let steps = Promise.resolve();

  function change(step: (state: State, set: (bounds: object) => Promise<unknown>, target: Target) => unknown): void {
    const current = target;
    if (!current) return;
    const { browser, id } = current;
    type Found = { windowId: number; bounds: { windowState: State } };
    steps = steps
      .then(async () => {
        const { windowId, bounds: now } = await browser.send<Found>('Browser.getWindowForTarget', { targetId: id });
        await step(now.windowState, (bounds) => browser.send('Browser.setWindowBounds', { windowId, bounds }), current);
      })
      .catch(() => {});
  }

  function moveTo(choose: (state: State) => State): void {
    change(async (state, set) => {
      const windowState = choose(state);
      if (windowState === state) return;
      // The protocol leaves these two states only by way of the normal one.
      if (state === 'minimized' || state === 'fullscreen') await set({ windowState: 'normal' });
      await set({ windowState });
    });
  }

  function applyContentSize(): void {
    const metrics = { ...contentSize, deviceScaleFactor: 0, mobile: false };
    if (contentSize) target?.page.tell('Emulation.setDeviceMetricsOverride', metrics);
  }

  const focus = () => change((_state, _set, { page }) => page.tell('Page.bringToFront'));

  return {
    attach(next) {
      target = next;
      next.page.tell('Emulation.setDefaultBackgroundColorOverride', { color: colourOf(backgroundColor) });
      if (!backgroundThrottling) next.page.tell('Emulation.setFocusEmulationEnabled', { enabled: true });
      applyContentSize();
      if (typeof appear === 'object') change((_, set) => set({ windowState: 'normal' }).then(() => set(appear)));
      moveTo(() => (shown ? whenShown : 'minimized'));
    },
    show() {
      const restored = shown ? 'normal' : whenShown;
      shown = true;
      moveTo((state) => (state === 'minimized' ? restored : state));
      focus();
    },
    hide() {
      shown = false;
      moveTo((state) => {
        if (state !== 'minimized') whenShown = state;
        return 'minimized';
      });
    },
    focus,
    maximize() {
      whenShown = 'maximized';
      if (shown) moveTo(() => 'maximized');
    },
    setContentSize(size) {
      contentSize = size;
      applyContentSize();
    },
    isShown: () => shown,
    seenAgain() {
      shown = true;
    },
  };
}
