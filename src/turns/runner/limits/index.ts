// The limits of the providers: what they do to models and waiting tasks, and how the user hears of them.
import type { Limits, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { createNotices } from './notices.ts';
import { createParks } from './parks.ts';
import { createWaiters } from './waiters.ts';

export const createLimits = (ports: RunnerPorts, parts: Parts): Limits => ({
  ...createParks(ports, parts),
  ...createNotices(ports),
  ...createWaiters(ports, parts),
});
