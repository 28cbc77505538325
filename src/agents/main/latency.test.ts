/*
 * Checks the stopwatch on a test clock that moves only when told to, so every duration is exact.
 * Most tests stamp phases through `play` or `marca` and compare the summary; the others go through
 * the registered channels, as the page does.
 */
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import type { LatencyPhase, LatencyReport } from '../records.ts';
import { createLatency } from './latency.ts';

type Moments = Partial<Record<LatencyPhase, number>>;

function setUp() {
  const context = testContext();
  const latency = createLatency(context);
  latency.register();
  /** Stamps each phase that many milliseconds after the one before. */
  async function play(reqId: string, moments: Moments) {
    // The entries come in the order they are written, so a row can also put phases out of their
    // usual order.
    for (const [fase, ms] of Object.entries(moments)) {
      await context.clock.advance(ms);
      latency.marca(reqId, fase as LatencyPhase);
    }
    return latency.resumen(reqId);
  }
  const report = (count?: unknown) => context.invoke('latencia:ultimas', count) as Promise<LatencyReport>;
  return { ...context, latency, play, report };
}

test('the first mark of a phase stays, and every repeat adds its data', async () => {
  const { latency, clock } = setUp();
  latency.marca('a', 'T1_backend', { mensajes: 3, tokens: 0 });
  for (let tokens = 1; tokens <= 100; tokens++) {
    await clock.advance(7);
    latency.marca('a', 'T6_primera_salida', { tokens });
  }
  // The first output was marked at 7 ms and stays there, although the last repeat came at 700.
  // There is no T7 mark, so `ttft_ms` falls back to T1→T6.
  expect(latency.resumen('a')).toMatchObject({ ttft_ms: 7, datos: { mensajes: 3, tokens: 100 } });
});

// A past Enter is set back by its age. One from the future would have a negative age, which is
// clamped to 0, so no stretch turns negative.
test.each([
  ['in the past', -250, 250],
  ['in the future', 250, 0],
])('an Enter %s', (_, offset, expected) => {
  const { latency, clock } = setUp();
  latency.marca('a', 'T0_enter', undefined, clock.now() + offset);
  latency.marca('a', 'T1_backend');
  expect(latency.entre('a', 'T0_enter', 'T1_backend')).toBe(expected);
});

test('stretches follow the order of events, and the end of the backend stands beside them', async () => {
  // The marks fall at 0, 5, 105, 115 and 131 ms. Sorted by time, T9_fin comes before T8_pintado,
  // and T9_backend_fin is left out of the chain and measured from T5 alone.
  const moments = { T1_backend: 0, T5_enviado: 5, T9_backend_fin: 100, T9_fin: 10, T8_pintado: 16 };
  expect((await setUp().play('a', moments))?.tramos).toEqual({
    'T1_backend→T5_enviado': 5,
    'T5_enviado→T9_fin': 110,
    'T9_fin→T8_pintado': 16,
    'T5_enviado→T9_backend_fin': 100,
  });
});

// The steps are powers of two, so a sum tells which phases it spans. In the second row T0 is
// missing: the first token is T1→T6 = 4 and the total T1→T9 = 4 + 8 + 16 = 28.
test.each<[Moments, (number | null)[]]>([
  [{ T0_enter: 0, T1_backend: 1, T5_enviado: 2, T6_primera_salida: 4, T7_primer_token: 8, T9_fin: 16 }, [2, 15, 31]],
  [{ T1_backend: 0, T6_primera_salida: 4, T7_primer_token: 8, T9_fin: 16 }, [null, 4, 28]],
  [{ T0_enter: 0, T1_backend: 1, T9_backend_fin: 32 }, [null, null, 33]],
])('overhead, first token and total of %j', async (moments, expected) => {
  const summary = await setUp().play('a', moments);
  expect([summary?.app_overhead_ms, summary?.ttft_ms, summary?.total_ms]).toEqual(expected);
});

test('the report covers the last forty turns, newest first', async () => {
  const { latency, play, report } = setUp();
  for (let turn = 1; turn <= 41; turn++) await play(`t${turn}`, { T1_backend: 0, T5_enviado: turn });
  expect(latency.resumen('t1')).toBeNull();
  // Turn t1 has been pushed out, which leaves overheads 2 to 41. The median is at index floor(39 ×
  // 0.5) = 19, so 21, and p95 at index 37, so 39. The count of 2 limits the listed turns, not the
  // percentiles.
  expect(await report(2)).toMatchObject({
    turnos: [{ reqId: 't41' }, { reqId: 't40' }],
    overhead: { n: 40, p50: 21, p95: 39, min: 2, max: 41 },
    ttft: null,
  });
  // Whatever is not a number, and 0, falls back to 10 turns; a negative count is raised to 1, and
  // 99 gets the 40 that are kept.
  const reports = await Promise.all([undefined, 0, 'many', -5, 99].map(report));
  expect(reports.map(({ turnos }) => turnos.length)).toEqual([10, 10, 10, 1, 40]);
  latency.limpia();
  expect(await report()).toEqual({ turnos: [], overhead: null, ttft: null });
});

test('the page can stamp, but neither break the stopwatch nor fill it', async () => {
  const { latency, send } = setUp();
  for (const mark of [undefined, null, { reqId: 'b' }, { fase: 'T9_fin' }]) send('latencia:marca', mark);
  send('latencia:marca', { reqId: '__proto__', fase: 'T7_primer_token' });
  // With T7 these make 63 marks, so T8_pintado takes the 64th and last place and T9_fin is
  // refused. The single turn in the result also shows that the incomplete marks above created
  // none.
  for (let count = 0; count < 62; count++) send('latencia:marca', { reqId: '__proto__', fase: `other${count}` });
  for (const fase of ['T8_pintado', 'T9_fin']) send('latencia:marca', { reqId: '__proto__', fase });
  expect(latency.ultimas().map(({ tramos }) => tramos)).toEqual([{ 'T7_primer_token→T8_pintado': 0 }]);
});
