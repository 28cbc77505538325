/*
 * Drives the estimates with a clock that is set by hand and a storage in memory, and compares the
 * figures that the readers give. Times are seconds since the bench began. Because a reader keeps
 * the highest figure it has shown, the order of the readings is part of each case.
 */
import { expect, test } from 'vitest';
import type { KeyValueStorage } from '../../base/storage.ts';
import { createEstimates } from './estimates.ts';

/**
 * One sign over the limit of a short text, and without a telling word: 360 seconds and 10 steps.
 */
const MEDIUM = 'x'.repeat(241);

function memoryStorage(): KeyValueStorage {
  const items = new Map<string, string>();
  return {
    getItem: (key) => items.get(key) ?? null,
    setItem: (key, value) => void items.set(key, value),
  } as KeyValueStorage;
}

function bench(storage = memoryStorage()) {
  let now = 1_000_000;
  const clock = { now: () => now };
  const at = (seconds: number) => {
    now = 1_000_000 + seconds * 1000;
  };
  // `restart` builds new estimates on the same storage: the stored starts survive, while steps,
  // pace and last figure are lost.
  return { storage, at, estimates: createEstimates(storage, clock), restart: () => createEstimates(storage, clock) };
}

test('a silent task follows its time, then creeps towards 99', () => {
  const { estimates, at } = bench();
  const percent = estimates.begin('a');
  estimates.calibrate('a', MEDIUM);
  // At 12 s the time alone gives 95 × 12 / 360 = 3, but the floor of one point per two seconds, up
  // to 4, wins. At 720 s the curve gives 95 + 4 × (1 − e^−0.5), rounded to 97.
  const figures = [0, 2, 8, 12, 180, 360, 720, 86_400].map((seconds) => {
    at(seconds);
    return percent();
  });
  expect(figures).toEqual([0, 1, 4, 4, 48, 95, 97, 99]);
});

test('activity brings a figure above 95 back, and holds it there for 90 seconds', () => {
  const { estimates, at } = bench();
  const percent = estimates.begin('a');
  // A short text is expected to take 90 s, so at 180 s the figure is already past 95.
  estimates.calibrate('a', 'hola');
  at(180);
  expect(percent()).toBe(97);
  estimates.noteActivity('a', 'Lee');
  expect(percent()).toBe(95);
  at(269);
  expect(percent()).toBe(95);
  at(270);
  expect(percent()).toBe(98);
});

test('distinct activities are steps of their own run alone, and a new size never lowers the figure', () => {
  const { estimates } = bench();
  const [percent, other] = [estimates.begin('a'), estimates.begin('b')];
  estimates.calibrate('a', 'hola');
  // With 4 steps each new activity is worth 25. Blanks around a summary make no new one, an empty
  // one is ignored, and the fourth stops at the ceiling of 95. The later size would give 4 / 24,
  // but the last figure holds.
  const figures = ['uno', ' uno ', '', 'dos', 'tres', 'cuatro'].map((summary) => {
    estimates.noteActivity('a', summary);
    return percent();
  });
  estimates.calibrate('a', 'refactor');
  expect([...figures, percent(), other()]).toEqual([25, 25, 25, 50, 75, 95, 95, 0]);
});

// Without a size a run has 360 s and 8 steps. With one step done, 1 / 8 shows as 13; the 5 s
// before the wait and 50 s after it make 55 s, so 15. With nothing done only the 50 s count, which
// gives 13.
test.each([
  ['from 0 when nothing was done yet', [], [2, 0, 13]],
  ['from where it stood when something was', ['Lee'], [13, 13, 15]],
])('a run that is held for a wait goes on %s, and counts none of that time', (_what, activities, figures) => {
  const { estimates, at, storage } = bench();
  const before = estimates.begin('a');
  for (const activity of activities) estimates.noteActivity('a', activity);
  at(5);
  const shown = [before()];
  estimates.hold('a');
  expect(storage.getItem('pctStarts')).toBe('{}');
  at(605);
  const after = estimates.begin('a');
  shown.push(after());
  at(655);
  expect([...shown, after()]).toEqual(figures);
});

// `__proto__` must pass through the stored JSON as a plain key; assigning it to an ordinary object
// would lose it.
test.each(['a', '__proto__'])('the run of %s goes on after a restart, until it is cleared', (key) => {
  const { estimates, at, restart, storage } = bench();
  estimates.begin(key);
  at(180);
  const restarted = restart();
  expect(restarted.begin(key)()).toBe(48);
  restarted.clear(key);
  expect(storage.getItem('pctStarts')).toBe('{}');
  expect(restarted.begin(key)()).toBe(0);
});

test.each(['{', '[1]', '{"a":"ayer"}', '{"a":9e15}'])('stored %s and a full storage do no harm', (stored) => {
  const storage = memoryStorage();
  storage.setItem('pctStarts', stored);
  // Replaced only after the stored text is in place. `begin` saves its start, so it meets this
  // error and must still give a reader.
  storage.setItem = () => {
    throw new Error('full');
  };
  expect(bench(storage).estimates.begin('a')()).toBe(0);
});
