import type { Directive } from '../reply-outcome.ts';
import { replaceOutsideCode } from '../visible.ts';
import type { AgentWorld } from './world.ts';

export const sleepWhenIdle = (world: AgentWorld): Directive => ({
  names: ['sleep_when_idle'],
  run(text) {
    const rest = replaceOutsideCode(text, /@@ZUV:sleep_when_idle@@/g, '');
    if (rest !== text) world.sleepWhenIdle();
    return rest;
  },
});
