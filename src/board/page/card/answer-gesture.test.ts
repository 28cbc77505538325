import { expect, test } from 'vitest';
import { newGesture, onClick, onDoubleClick, onPress } from './answer-gesture.ts';

const ANSWER = { id: 'k1', rk: 'a|1' };
const NOWHERE = { selection: false, bar: false };

/** The answer's line, changed as the board changes it. */
function reader() {
  const gesture = newGesture();
  const line = { reviewed: false, gen: 0 };
  const change = () => {
    line.reviewed = !line.reviewed;
  };
  return {
    line,
    press: (at = {}, target = ANSWER) => onPress(gesture, target, { ...NOWHERE, ...at }),
    click(at = {}, target = ANSWER) {
      if (!onClick(gesture, target, { ...NOWHERE, count: 1, ...at })) return;
      change();
      Object.assign(gesture, { hizoAlgo: true, puso: line.reviewed, gen: line.gen });
    },
    double: (target = ANSWER) => onDoubleClick(gesture, target, line) && change(),
  };
}

test('a click marks the answer; what only looks like one does not', () => {
  const { line, press, click } = reader();
  press();
  click();
  expect(line.reviewed).toBe(true);

  press({ selection: true });
  click();
  press();
  click({ selection: true });
  press({ bar: true });
  click();
  click({ bar: true });
  click({ count: 2 });
  expect(line.reviewed).toBe(true);

  press();
  click();
  expect(line.reviewed).toBe(false);
});

test.each([
  ['selects a word, and leaves the line as it was', () => {}, ANSWER, false],
  ['does not undo what the application has accepted meanwhile', (line: { gen: number }) => line.gen++, ANSWER, true],
  ['whose second click meets another card changes nothing there', () => {}, { id: 'k2', rk: 'a|2' }, true],
])('a double click %s', (_, meanwhile, second, reviewed) => {
  const { line, press, click, double } = reader();
  press();
  click();
  meanwhile(line);
  press({}, second);
  click({ count: 2 }, second);
  double(second);
  double(second);
  expect(line.reviewed).toBe(reviewed);
});
