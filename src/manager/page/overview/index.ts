import { outside } from '../outside.ts';

export function renderZuvBoard(): void {}

export function scheduleRenderZuvBoard(): void {
  outside.clock;
}
