/*
 * Pins the exact HTML of a text with a CRLF break, markup signs, double blanks and tabs.
 */
import { expect, test } from 'vitest';
import { htmlOfText } from './html.ts';

test('a text keeps its lines, blanks and tabs as HTML', () => {
  expect(htmlOfText('a:\r\n  <b>  c\n\n\t\td \te')).toBe(
    'a:<br>&nbsp; &lt;b&gt;&nbsp; c<br><br><span style="white-space: pre">\t\t</span>d&nbsp;<span style="white-space: pre">\t</span>e',
  );
});
