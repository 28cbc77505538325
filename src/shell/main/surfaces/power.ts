import { attempt } from '../../../base/answer.ts';
import type { Services } from '../../../base/main/services.ts';
import type { Power, PowerEvent } from '../../surfaces.ts';
import { watchPowerSignals } from './power-signals.ts';
import { waits } from './waits.ts';

export interface PowerControl {
  emitPower(event: PowerEvent): void;
}

/** The shortest jump of the wall clock that counts as a sleep. A smaller one is a time server's correction. */
const SHORTEST_SLEEP = 10_000;

export function createPower(services: Services): { power: Power; control: PowerControl } {
  const { clock } = services;
  const listeners: { event: PowerEvent; listener: () => void }[] = [];
  const clockGap = () => clock.now() - clock.monotonic();
  let gap = 0;
  let asleep = false;
  let locked = false;

  function emit(event: PowerEvent): void {
    for (const entry of listeners) if (entry.event === event) entry.listener();
  }

  /** Tells the listeners of a change once, however many sources tell of it. */
  function report(event: PowerEvent): void {
    const before = [asleep, locked].join();
    if (event === 'suspend' || event === 'resume') asleep = event === 'suspend';
    else locked = event === 'lock-screen';
    if (before === [asleep, locked].join()) return;
    if (event === 'resume') gap = clockGap();
    emit(event);
  }

  // The monotonic clock stands still during a sleep, so one that nobody announced still shows afterwards.
  function compareClocks(): void {
    const slept = clockGap() - gap >= SHORTEST_SLEEP;
    gap = clockGap();
    if (!slept) return;
    report('suspend');
    report('resume');
  }

  function startWatching(): void {
    gap = clockGap();
    clock.every(waits.sleepCheck, compareClocks);
    if (services.platform === 'linux')
      clock.after(waits.powerStart, () => attempt(() => watchPowerSignals(services, report)));
  }

  return {
    power: {
      on(event, listener) {
        if (listeners.push({ event, listener }) === 1) startWatching();
      },
    },
    control: { emitPower: emit },
  };
}
