import { expect, test } from 'vitest';
import { promptMeta } from './meta.ts';

test.each<[string, ReturnType<typeof promptMeta>]>([
  ['', { name: 'deploy', desc: '', icon: '' }],
  ['\n  \n## *Sube* `todo`\nY avisa.', { name: 'deploy', desc: 'Sube todo', icon: '' }],
  ['---\nname: "Subir"\nicon: 🚀\n---\n\n# Sube\n', { name: 'Subir', desc: 'Sube', icon: '🚀' }],
  ["---  \r\ndescription: 'A: b'\r\nname:\r\n---\r\nSube", { name: 'deploy', desc: 'A: b', icon: '' }],
  ['---\nname: sin final', { name: 'deploy', desc: '---', icon: '' }],
  ['Sube\nname: no', { name: 'deploy', desc: 'Sube', icon: '' }],
])('%j tells of itself %j', (text, meta) => expect(promptMeta(text, 'deploy')).toEqual(meta));

test.each(['---\n\n', ' ', '# ', 'name:'])('a pasted log of %j does not hold the list up', (piece) => {
  const log = `---\n${piece.repeat(1_000_000 / piece.length)}`;
  expect(promptMeta(log, 'log').name).toBeDefined();
});
