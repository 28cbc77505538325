import type { MainContext } from '../../bridge/main/context.ts';

export function register({ registry }: MainContext): void {
  registry.handle('loops:load', () => []);
  registry.handle('loops:save', () => ({ ok: true }));
  registry.handle('loop:gate', () => ({ fired: true, output: '' }));
}
