import { afterEach, expect, test, vi } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import {
  _reqsEnEspera,
  _reqsPrioritarios,
  abortReasons,
  activeReqs,
  esPrioritario,
  killRegisteredRuns,
  killRunsOf,
  liveReqs,
  markStopped,
  observeRuns,
  procRegistry,
  raizDe,
  registerRun,
  removeRun,
  turnoCancelado,
  waitUnlessStopped,
} from './running-turns.ts';

const MINUTE = 60_000;
const clock = manualClock();
const never = new Promise(() => {});

afterEach(async () => {
  killRegisteredRuns();
  for (const ids of [activeReqs, _reqsEnEspera, _reqsPrioritarios]) ids.clear();
  await clock.advance(11 * MINUTE);
});

test.each([
  ['abc', 'abc'],
  ['abc_g_cola', 'abc'],
  ['_abc', '_abc'],
])('the root of %s is %s', (id, root) => expect(raizDe(id)).toBe(root));

test('a sub-turn inherits the priority and the stop of its turn, and nobody else does', () => {
  _reqsPrioritarios.add('abc');
  markStopped(clock, 'abc');
  markStopped(clock, 'loop1_plan');
  markStopped(clock, '');
  const ids = ['abc', 'abc_g', 'abcd', 'loop1', 'loop1_plan', '', undefined];
  expect(ids.filter(esPrioritario)).toEqual(['abc', 'abc_g']);
  expect(ids.filter(turnoCancelado)).toEqual(['abc', 'abc_g', 'loop1_plan']);
});

test('live requests are the executing turns, then the other runs, each once', () => {
  for (const key of ['gate', 'b', 'a_cola', 'over']) registerRun(key, { kill() {} });
  activeReqs.set('a', 1).set('b', 2);
  removeRun('over');
  expect(liveReqs()).toEqual(['a', 'b', 'gate', 'a_cola']);
});

test('killing a request reaches its sub-turns past a failing kill, and spares a similar id', () => {
  const killed: string[] = [];
  for (const key of ['abc', 'abcd', 'abc_g', 'abc_cola']) {
    registerRun(key, {
      kill() {
        killed.push(key);
        if (key === 'abc') throw new Error('ESRCH');
        removeRun(key);
      },
    });
  }
  killRunsOf('abc');
  expect(killed).toEqual(['abc', 'abc_g', 'abc_cola']);
  expect(liveReqs()).toEqual(['abcd']);
});

test('an observer that fails does not keep a run out of the registry', () => {
  const observer = vi.fn(() => {
    throw new Error('no boot id');
  });
  const entry = { kill() {} };
  const stopObserving = observeRuns(observer);
  registerRun('abc', entry);
  stopObserving();
  registerRun('later', entry);
  expect(observer.mock.calls).toEqual([['abc', entry]]);
  expect(procRegistry.get('abc')).toBe(entry);
});

test('a stop and its reason last ten minutes from the latest stop', async () => {
  const stop = () => [turnoCancelado('abc'), abortReasons.get('abc')];
  markStopped(clock, 'abc');
  await clock.advance(9 * MINUTE);
  expect(stop()).toEqual([true, 'detenido desde la app']);
  markStopped(clock, 'abc', 'lo detuviste tú');
  await clock.advance(9 * MINUTE);
  expect(stop()).toEqual([true, 'lo detuviste tú']);
  await clock.advance(MINUTE);
  expect(stop()).toEqual([false, undefined]);
});

test('a stop does not expire under a sub-turn that waits for a slot', async () => {
  _reqsEnEspera.add('abc_g').add('abcd');
  markStopped(clock, 'abc');
  await clock.advance(25 * MINUTE);
  expect(turnoCancelado('abc_g')).toBe(true);
  _reqsEnEspera.delete('abc_g');
  await clock.advance(MINUTE);
  expect(turnoCancelado('abc_g')).toBe(false);
});

test('a long wait ends at the stop of its own turn, also of an earlier stop', async () => {
  const ended: string[] = [];
  const wait = (id: string) => void waitUnlessStopped(id, never).then(() => ended.push(id));
  wait('abc_g');
  wait('other');
  await clock.advance(12 * MINUTE);
  expect(ended).toEqual([]);
  markStopped(clock, 'abc');
  wait('abc_fin');
  await clock.advance(0);
  expect(ended).toEqual(['abc_g', 'abc_fin']);
});

test('without a stop, a wait ends as the thing it waits for', async () => {
  await waitUnlessStopped(undefined, Promise.resolve());
  await expect(waitUnlessStopped('abc', Promise.reject(new Error('failed')))).rejects.toThrow('failed');
});

test('two runs under one id are both stopped, and each ends by itself', () => {
  const [first, second, third] = [{ kill: vi.fn() }, { kill: vi.fn() }, { kill: vi.fn() }] as const;
  for (const entry of [first, second, third]) registerRun('abc', entry);
  removeRun('abc', second);
  killRunsOf('abc');
  expect([first, second, third].map(({ kill }) => kill.mock.calls.length)).toEqual([1, 0, 1]);
  expect(procRegistry.size).toBe(0);
});
