import { expect, test } from 'vitest';
import { shownCommand } from './shown-command.ts';

const shown = (command: string) =>
  shownCommand(command)
    .map(({ text }) => text)
    .join('');

test.each([
  [`ls${'\n \t'.repeat(200)}\n  rm -rf x`, 'ls\n‹200 líneas en blanco›\n  rm -rf x'],
  [`ls${' '.repeat(500)}; rm x`, 'ls‹500 espacios›; rm x'],
  ['echo \u202egpj.exe\u2066', 'echo ‹U+202E›gpj.exe‹U+2066›'],
  ['a\rb\x1b[2K\0', 'a‹U+000D›b‹U+001B›[2K‹U+0000›'],
  ['a\u00a0\u200b\u2028\u3164\u2800\u{e0041}', 'a‹U+00A0›‹U+200B›‹U+2028›‹U+3164›‹U+2800›‹U+E0041›'],
  ['e\u0301\u0301\u0301', 'e\u0301\u0301‹U+0301›'],
])('what could hide is spelled out (%#)', (command, expected) => {
  expect(shown(command)).toBe(expected);
});

test('an ordinary script stays as it is', () => {
  const script = 'cat <<E > año.py\n\tdef f():\n        return "日本 🙂"\n\n\nE\n';
  expect(shownCommand(script)).toEqual([{ text: script }]);
});

test('a megabyte of near misses does not hang the page', () => {
  for (const unit of [`\n${' '.repeat(40)}\n\nx`, '\n', ' ']) {
    expect(shown(`${unit.repeat(1_000_000 / unit.length)}end`)).toMatch(/end$/);
  }
});
