// Short words in front of everything else. None takes another's place before that could be read.
import { make } from './elements.ts';

/** How long one is shown, in ms, and how much longer each that comes with it. */
const [ALONE, WITH_OTHERS] = [6000, 3000];

/** Whether the words only tell what is being done. They are over with the next. */
const isUnderWay = (words: string | undefined) => words?.endsWith('…') === true;

export function createNotices() {
  const box = make('div', { id: 'web-notice', role: 'alert', popover: 'manual' });
  const shown = new Map<string, { line: HTMLElement; timer: ReturnType<typeof setTimeout> }>();
  /** When the last one ends. */
  let end = 0;

  function remove(words: string): void {
    const { line, timer } = shown.get(words) ?? {};
    clearTimeout(timer);
    line?.remove();
    shown.delete(words);
    if (shown.size > 0) return;
    end = 0;
    box.hidePopover();
  }

  function show(words: string, more = ''): void {
    const last = [...shown.keys()].at(-1);
    if (last !== undefined && isUnderWay(last)) remove(last);
    remove(words);
    const now = performance.now();
    end = Math.max(now + ALONE, end + WITH_OTHERS);
    const line = make('p', {}, words, ...(more ? [make('br'), more] : []));
    shown.set(words, { line, timer: setTimeout(() => remove(words), end - now) });
    box.append(line);
    // What was opened last stands in front.
    box.hidePopover();
    box.showPopover();
  }

  return {
    box,
    show,
    remove,
    clear(): void {
      for (const words of [...shown.keys()]) remove(words);
    },
  };
}
