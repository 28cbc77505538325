import type { MainContext } from '../../bridge/main/context.ts';

/** Brings the application's own skills to every agent's folder. */
export function seedBundledSkills(_context: MainContext): void {}
