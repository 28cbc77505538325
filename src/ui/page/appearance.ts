import { attemptAsync } from '../../base/answer.ts';

// style.css starts with the same values, so that the first paint is already right.
export const FIXED_LOOK = {
  '--chat-font': '"Ubuntu Mono", ui-monospace, SFMono-Regular, Menlo, monospace',
  '--ui-font': '"ABeeZee", -apple-system, BlinkMacSystemFont, "SF Pro Text", Inter, sans-serif',
  '--chat-size': '16px',
  '--chat-leading': '1.5',
  '--bg': '#1f2230',
  '--surface': '#2a2d3c',
  '--chat-text': '#e8e8e8',
  '--accent': '#f8d886',
  '--accent2': '#f8d886',
};

const FACES = ['Ubuntu Mono', 'ABeeZee'];

/** Loads a face of the application or the machine. No font service is asked, and any other name falls back. */
export function loadFont(family: string): void {
  void attemptAsync(() => document.fonts.load(`1em "${family}"`));
}

/**
 * Loads the application's faces, for a page that begins with chats: a face is otherwise read at its first use, and that
 * text would be laid out twice. The first one holds the page up for a tenth of a second, so a page that begins with the
 * sign-in does without.
 */
export function loadFaces(): void {
  for (const face of FACES) loadFont(face);
}

export function applyAppearance(): void {
  for (const [name, value] of Object.entries(FIXED_LOOK)) document.documentElement.style.setProperty(name, value);
}

/** Blurs nothing behind a dialog where there is no graphics card: it would take half a second a frame. */
export function spareSlowGraphics(): void {
  requestIdleCallback(() => {
    const options = { failIfMajorPerformanceCaveat: true, powerPreference: 'low-power' };
    const pen = new OffscreenCanvas(1, 1).getContext('webgl', options);
    document.documentElement.classList.toggle('zuv-slow-graphics', !pen);
    pen?.getExtension('WEBGL_lose_context')?.loseContext();
  });
}
