// One level of memory pressure for the whole machine. Only a reader starts a probe, and none waits for it.
import { attemptAsync } from '../../../base/answer.ts';
import type { Cancel } from '../../../base/clock.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
import { isSwapFull, NORMAL, type PressureLevel, withSwap } from './levels.ts';
import { readMemory } from './linux-memory.ts';
import { probeLevel, probeSwap } from './mac-memory.ts';

export interface MemoryPressure {
  /** The last known level, at once: 1 normal, 2 warning, 4 critical. Normal until the machine has answered. */
  presionMemoria(): PressureLevel;
  /** The last known share of the swap that is in use. */
  swapGastado(): number;
  /** Each starts a probe in the background, unless one is running. A probe that fails changes nothing. */
  refrescaPresion(): void;
  refrescaSwap(): void;
  /** The listener hears of every reading that is lower than the one before. */
  onPressureDrop(listener: () => void): Cancel;
}

function inBackground<T>(probe: () => Promise<T>, store: (answer: T) => void): () => void {
  let running = false;
  return () => {
    if (running) return;
    running = true;
    void attemptAsync(probe).then((answer) => {
      running = false;
      if (answer !== undefined) store(answer);
    });
  };
}

export function createMemoryPressure({ services }: MainContext): MemoryPressure {
  const { clock, fs, machine, platform } = services;
  const dropListeners = new Set<() => void>();
  let pressure: { at: number; nivel: PressureLevel } = { at: -Infinity, nivel: NORMAL };
  let swap = { at: -Infinity, valor: 0 };

  /** The level with the swap in view. A reading of Linux has weighed its swap already. */
  const weighed = (level: PressureLevel) => (platform === 'linux' ? level : withSwap(level, swapGastado()));

  function storeLevel(level: PressureLevel): void {
    const before = pressure.nivel;
    pressure = { nivel: weighed(level), at: clock.monotonic() };
    if (pressure.nivel < before) for (const listener of [...dropListeners]) listener();
  }

  function storeSwap(valor: number): void {
    swap = { valor, at: clock.monotonic() };
  }

  const refrescaMemoriaLinux = inBackground(
    () => readMemory(fs, machine.memoryCounters),
    (reading) => {
      storeSwap(reading.swap);
      storeLevel(reading.level);
    },
  );
  const refreshMacLevel = inBackground(() => probeLevel(services), storeLevel);
  const refreshMacSwap = inBackground(
    () => probeSwap(services),
    (share) => {
      const crossed = isSwapFull(share) !== isSwapFull(swap.valor);
      storeSwap(share);
      if (crossed) refreshMacLevel();
    },
  );
  const refrescaPresion = platform === 'linux' ? refrescaMemoriaLinux : refreshMacLevel;
  const refrescaSwap = platform === 'linux' ? refrescaMemoriaLinux : refreshMacSwap;

  function swapGastado(): number {
    if (clock.monotonic() - swap.at > waits.swapLife) refrescaSwap();
    return swap.valor;
  }

  return {
    presionMemoria() {
      const life = pressure.nivel === NORMAL ? waits.normalLevelLife : waits.raisedLevelLife;
      if (clock.monotonic() - pressure.at < life) return pressure.nivel;
      refrescaPresion();
      return weighed(pressure.nivel);
    },
    swapGastado,
    refrescaPresion,
    refrescaSwap,
    onPressureDrop(listener) {
      dropListeners.add(listener);
      return () => void dropListeners.delete(listener);
    },
  };
}
