import { expect, test } from 'vitest';
import { iconOf } from './cards.ts';

test.each([
  ['', { glyph: '📝' }],
  ['🚀', { glyph: '🚀' }],
  ['assets/mi logo.PNG', { glyph: '📝', picture: 'file:///data/web/assets/mi%20logo.PNG' }],
  ['/home/a#b.svg', { glyph: '📝', picture: 'file:///home/a%23b.svg' }],
  ['//elsewhere.example/a.png', { glyph: '📝', picture: 'file:///elsewhere.example/a.png' }],
  ['https://elsewhere.example/a.png', { glyph: '📝', picture: 'file:///data/web/https%3A/elsewhere.example/a.png' }],
])('the icon %j is shown as %j', (icon, shown) => expect(iconOf(icon, '/data/web')).toEqual(shown));
