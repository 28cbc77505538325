import { attemptAsync } from '../../../base/answer.ts';
import type { Cancel } from '../../../base/clock.ts';
import { outside } from '../outside.ts';

const TICK_MS = 1_200;

const ticks = new WeakMap<Element, Cancel>();

function showTick(button: Element): void {
  // A second click must not take the tick for the text to come back to.
  ticks.get(button)?.();
  const text = button.textContent;
  button.textContent = '✓';
  button.classList.add('copied');
  const cancel = outside.clock.after(TICK_MS, endTick);
  function endTick(): void {
    cancel();
    ticks.delete(button);
    button.textContent = text;
    button.classList.remove('copied');
  }
  ticks.set(button, endTick);
}

export async function copyCodeOnClick(target: Element): Promise<void> {
  const button = target.closest('.code-copy');
  const code = button?.closest('.code-wrap')?.querySelector('code');
  if (!button || !code) return;
  const isCopied = await attemptAsync(() => outside.api.clipWrite(code.textContent).then(() => true));
  if (isCopied) showTick(button);
}
