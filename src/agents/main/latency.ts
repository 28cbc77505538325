// Times a turn from the Enter to the first token on screen. The marks stay in memory.
import { attempt } from '../../base/answer.ts';
import { isRecord } from '../../base/json.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { LatencyData, LatencyPhase, LatencyReport, LatencySummary, Percentiles } from '../records.ts';

type Figure = 'app_overhead_ms' | 'ttft_ms' | 'total_ms';

export interface Latency {
  /** The first mark of a phase counts; a repeat only adds its data. `since`: the wall-clock time it really happened. */
  marca(reqId: string | undefined, fase: LatencyPhase, datos?: LatencyData, since?: number): void;
  /** Milliseconds from one phase to another; null when either has no mark. */
  entre(reqId: string, from: LatencyPhase, to: LatencyPhase): number | null;
  resumen(reqId: string): LatencySummary | null;
  /** The last turns, newest first. */
  ultimas(count?: number): LatencySummary[];
  percentiles(figure: Figure, count?: number): Percentiles | null;
  limpia(): void;
  register(): void;
}

interface Turn {
  at: number;
  marcas: Map<LatencyPhase, number>;
  datos: LatencyData;
}

const TURNOS_MAX = 40;
const MARCAS_MAX = 64;
const REPORTED_TURNS = 10;

/** The phases of a turn in their order. "T9_backend_fin" stands beside them. */
const PATH: LatencyPhase[] = [
  'T0_enter',
  'T1_backend',
  'T2_ctx_ini',
  'T3_ctx_fin',
  'T4_proveedor',
  'T5_enviado',
  'T6_primera_salida',
  'T7_primer_token',
  'T8_pintado',
  'T9_fin',
];

function stretch(turn: Turn | undefined, from: LatencyPhase, to: LatencyPhase): number | null {
  const [start, end] = [turn?.marcas.get(from), turn?.marcas.get(to)];
  return start === undefined || end === undefined ? null : Math.round((end - start) * 10) / 10;
}

function stretchesOf(turn: Turn): LatencySummary['tramos'] {
  const tramos: LatencySummary['tramos'] = {};
  function add(from: LatencyPhase, to: LatencyPhase): void {
    const ms = stretch(turn, from, to);
    if (ms !== null) tramos[`${from}→${to}`] = ms;
  }
  // They are sorted by time, not by the declared order: the painted mark may come after the end mark.
  const passed = PATH.filter((fase) => turn.marcas.has(fase)).sort((a, b) => stretch(turn, b, a) ?? 0);
  passed.forEach((fase, index) => {
    const next = passed[index + 1];
    if (next) add(fase, next);
  });
  add('T5_enviado', 'T9_backend_fin');
  return tramos;
}

function summaryOf(reqId: string, turn: Turn): LatencySummary {
  const between = (from: LatencyPhase, to: LatencyPhase) => stretch(turn, from, to);
  return {
    reqId,
    at: turn.at,
    datos: { ...turn.datos },
    tramos: stretchesOf(turn),
    app_overhead_ms: between('T1_backend', 'T5_enviado'),
    ttft_ms: between('T0_enter', 'T7_primer_token') ?? between('T1_backend', 'T6_primera_salida'),
    total_ms: between('T0_enter', 'T9_fin') ?? between('T1_backend', 'T9_fin') ?? between('T0_enter', 'T9_backend_fin'),
  };
}

function percentilesOf(values: number[]): Percentiles | null {
  if (values.length === 0) return null;
  const sorted = values.toSorted((a, b) => a - b);
  const at = (share: number) => sorted[Math.floor((sorted.length - 1) * share)] ?? 0;
  return { n: sorted.length, p50: at(0.5), p95: at(0.95), min: at(0), max: at(1) };
}

export function createLatency({ services: { clock }, registry }: MainContext): Latency {
  /** The turns, in the order of their first marks. */
  const turns = new Map<string, Turn>();

  function turnOf(reqId: string): Turn {
    const turn = turns.get(reqId) ?? { at: clock.now(), marcas: new Map(), datos: {} };
    turns.set(reqId, turn);
    if (turns.size > TURNOS_MAX) turns.delete(turns.keys().next().value as string);
    return turn;
  }

  const marca: Latency['marca'] = (reqId, fase, datos, since = 0) => {
    if (!reqId || !fase) return;
    const turn = turnOf(reqId);
    if (isRecord(datos)) Object.assign(turn.datos, datos);
    if (turn.marcas.has(fase) || turn.marcas.size >= MARCAS_MAX) return;
    const ago = since > 0 ? Math.max(0, clock.now() - since) : 0;
    turn.marcas.set(fase, clock.monotonic() - ago);
  };

  function ultimas(count = REPORTED_TURNS): LatencySummary[] {
    const recent = [...turns].slice(-Math.max(1, count));
    return recent.map(([reqId, turn]) => summaryOf(reqId, turn)).reverse();
  }

  function percentiles(figure: Figure, count = TURNOS_MAX): Percentiles | null {
    return percentilesOf(ultimas(count).flatMap((summary) => summary[figure] ?? []));
  }

  function report(count: unknown): LatencyReport {
    const turnos = ultimas(Number(count) || REPORTED_TURNS);
    return { turnos, overhead: percentiles('app_overhead_ms'), ttft: percentiles('ttft_ms') };
  }

  return {
    marca,
    entre: (reqId, from, to) => stretch(turns.get(reqId), from, to),
    resumen(reqId) {
      const turn = turns.get(reqId);
      return turn ? summaryOf(reqId, turn) : null;
    },
    ultimas,
    percentiles,
    limpia: () => turns.clear(),
    register() {
      registry.on('latencia:marca', (mark) => marca(mark?.reqId, mark?.fase));
      registry.handle('latencia:ultimas', (count) => attempt(() => report(count)) ?? null);
    },
  };
}
