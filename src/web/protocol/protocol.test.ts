import { describe, expect, test } from 'vitest';
import { randomFrom } from '../../../test/random.ts';
import type { PageRecord } from '../records.ts';
import { validateCommand, validateOperation } from './commands.ts';
import { createSanitizer } from './sanitizer.ts';

const RIGHT = {
  id: 'input-0123456789',
  seq: 1,
  epoch: 'one',
  node: 'n1',
  event: 'click',
  data: {},
  context: '',
};

describe('an input of a browser', () => {
  test.each<[string, object, string | undefined]>([
    ['as it should be', {}, undefined],
    ['with the longest context', { context: 'x'.repeat(256) }, undefined],
    ['with a longer one', { context: 'x'.repeat(257) }, 'invalid context'],
    ['with one field more', { more: 1 }, 'invalid command shape'],
    ['with a field of every object more', JSON.parse('{"__proto__":{"seq":1}}'), 'invalid command shape'],
    ['with a name that is a path', { id: '../../../etc/passwd' }, 'invalid command'],
    ['with a second line in its name', { id: `${RIGHT.id}\n` }, 'invalid command'],
    ['with a number that counts nothing', { seq: 1.5 }, 'invalid command'],
    ['with a number beyond all numbers', { seq: 2 ** 53 }, 'invalid command'],
    ['with a list in place of a text', { node: ['n1'] }, 'invalid command'],
    ['with one field missing', { context: undefined }, 'invalid context'],
    ['for no element', { node: '#send' }, 'invalid command'],
    ['of an event that does not exist', { event: 'eval' }, 'invalid command'],
    ['of an event that only an operation has', { event: 'upload' }, 'invalid command'],
    ['of several events', { event: ['click'] }, 'invalid command'],
    ['with a list for data', { data: [] }, 'invalid command'],
    ['with a field that nobody knows', { data: { innerHTML: '' } }, 'unknown data field'],
    ['with a field of every object', { data: { constructor: '' } }, 'unknown data field'],
    ['far outside', { data: { clientX: 10_000_001 } }, 'invalid number'],
    ['nowhere', { data: { clientX: Number.NaN } }, 'invalid number'],
    ['at a place that is a text', { data: { clientX: '1' } }, 'invalid number'],
    ['with a flag as text', { data: { ctrlKey: 'true' } }, 'invalid boolean'],
    ['with a record as text', { data: { value: { toString: null } } }, 'invalid string'],
    ['with a text of a megabyte', { data: { value: 'x'.repeat(2 ** 20) } }, undefined],
    ['with one letter more', { data: { value: `${'x'.repeat(2 ** 20 - 1)}ñ` } }, 'invalid string'],
    ['with several such texts', { data: { value: 'x'.repeat(2 ** 20), html: 'x'.repeat(2 ** 20) } }, 'too large'],
    ['with a text that only JSON makes large', { data: { value: '\0'.repeat(2 ** 18) } }, 'too large'],
  ])('%s', (_, change, message) => {
    const check = () => validateCommand({ ...RIGHT, ...change });
    if (message) expect(check).toThrow(message);
    else expect(check()).toMatchObject(change);
  });

  test('that answers a dialog may say anything, in so many words', () => {
    const answer = { ...RIGHT, event: 'native', node: 'n0', data: { action: 'mkdir', name: 'ñ' } };
    expect(validateOperation(answer)).toBe(answer);
    expect(() => validateOperation({ ...answer, event: 'click' })).toThrow('invalid operation');
    expect(() => validateOperation({ ...answer, data: { text: 'x'.repeat(2 ** 20) } })).toThrow('invalid string');
  });
});

describe('what reaches a browser', () => {
  const element = (tag: string, attrs: object = {}, props: object = {}, ...children: PageRecord[]) =>
    ({ id: 'n1', tag, attrs, props, children }) as PageRecord;
  const text = { id: 'n2', text: 'kept' };
  const toBlob = (address: string): string | undefined => `/blob/${address}`;
  const joined = (pieces: Uint8Array[]) => JSON.parse(Buffer.concat(pieces).toString());
  const sanitized = (record: PageRecord) => joined(createSanitizer(Buffer.from).sanitizeTree(record, toBlob));

  test.each(['script', 'style', 'link', 'iframe', 'object', 'embed', 'template', 'foreignObject', 'use', 'image'])(
    'is no <%s>, nor what is in it',
    (tag) => {
      expect(sanitized(element('div', {}, {}, element(tag, {}, {}, text), text)).children).toEqual([text]);
    },
  );

  test.each<[string, PageRecord, object]>([
    ['no handler', element('b', { onclick: 'x', CLASS: 'a', 'aria-label': 'b' }), { class: 'a', 'aria-label': 'b' }],
    ['SVG as it is spelled', element('svg', { viewBox: '0 0 1 1' }), { viewBox: '0 0 1 1' }],
    ['a link to a page', element('a', { href: 'HTTPS://Example.org/a' }), { href: 'https://example.org/a' }],
    ['no link with a password', element('a', { href: 'https://me:secret@example.org' }), {}],
    ['no script as a link', element('a', { href: 'javascript:alert(1)' }), {}],
    ['no link to here', element('a', { href: '/logout' }), {}],
    ['no script behind a space', element('a', { href: ' javascript:alert(1)' }), {}],
    ['no script as data', element('a', { href: 'data:text/html,<script>alert(1)</script>' }), {}],
    ['no link of another element', element('b', { href: 'https://example.org' }), {}],
    ['no picture by style', element('p', { style: 'background: URL (x)' }), {}],
    ['no picture by an escape', element('p', { style: 'background: \\75rl(https://example.org/seen)' }), {}],
    ['no picture of a set', element('p', { style: 'background: image-set("https://example.org/seen" 1x)' }), {}],
    ['no style sheet', element('p', { style: '@IMPORT "x"' }), {}],
    ['plain looks', element('p', { style: 'color: red' }), { style: 'color: red' }],
    ['a mapped picture', element('img', { src: 'one' }), { src: '/blob/one' }],
    ['no address elsewhere', element('div', { src: 'one', srcdoc: 'x' }), {}],
    ['no form that leads away', element('form', { action: 'https://example.org', formaction: 'x', target: 'x' }), {}],
    ['no second name for an address', element('img', { srcset: 'one 1x', 'xlink:href': 'one' }), {}],
    ['no odd name', element('b', JSON.parse('{"__proto__":"x","aria-":"x","aria-a b":"x"}')), {}],
  ])('has %s', (_, record, attrs) => {
    expect(sanitized(record).attrs).toEqual(attrs);
  });

  test('holds markup as text, and only plain values', () => {
    const markup = { id: 'n3', text: '<img src=x onerror=alert(1)>', tag: 'script' } as PageRecord;
    const props = {
      value: '</textarea><script>',
      innerHTML: '<b>',
      scrollTop: { valueOf: 1 },
      checked: null,
      open: true,
    };
    expect(sanitized(element('textarea', {}, props, markup, null as never, 'text' as never))).toEqual({
      id: 'n1',
      tag: 'textarea',
      attrs: {},
      props: { value: '</textarea><script>', open: true },
      children: [{ id: 'n3', text: '<img src=x onerror=alert(1)>' }],
    });
  });

  const moving = { attributeName: 'gradientTransform', type: 'translate', from: '-1 0', to: '1,0.5', dur: '1.5s' };
  test.each<[string, object, number]>([
    ['the gradient that moves', { repeatCount: 'indefinite' }, 1],
    ['none that ends', { repeatCount: '3' }, 0],
    ['none of an address', { repeatCount: 'indefinite', attributeName: 'href' }, 0],
    ['none through many values', { repeatCount: 'indefinite', to: '1;2' }, 0],
  ])('has of all animations %s', (_, change, count) => {
    const animation = element('animateTransform', { ...moving, ...change, values: 'x', onbegin: 'x' }, {}, text);
    const { children } = sanitized(element('svg', {}, {}, animation));
    const attrs = { ...moving, repeatCount: 'indefinite' };
    expect(children).toEqual(Array(count).fill({ id: 'n1', tag: 'animatetransform', attrs, props: {}, children: [] }));
  });

  test('holds no password, whatever the page says', () => {
    const record = element('input', { type: 'PassWord', value: 'secret' }, { value: 'secret', checked: false });
    expect(JSON.stringify(sanitized(record))).not.toContain('secret');
  });

  test('is encoded where it has changed, and follows what its pictures are mapped to', () => {
    const encoded: string[] = [];
    const { sanitizeTree } = createSanitizer((text) => {
      encoded.push(text);
      return Buffer.from(text);
    });
    const { below } = randomFrom(5);
    const card = (at: number): PageRecord => ({ id: `n${at}`, text: `ñ${at}`.repeat(below(300)) });
    let cards = Array.from({ length: 800 }, (_, at) => card(at));
    for (let round = 0; round < 40; round++) {
      const [at, src] = [below(cards.length), String(round % 3)];
      cards = cards.toSpliced(at, below(3), ...[card(round), card(round)].slice(below(3)));
      const list = element('p', {}, {}, element('img', { src: 'one' }), element('p', {}, {}, ...cards), text);
      const shown = element('p', {}, {}, element('img', { src }), element('p', {}, {}, ...cards), text);
      expect(joined(sanitizeTree(list, () => src))).toEqual(shown);
    }
    expect(encoded.join('').length / 40).toBeLessThan(100_000);
  });
});
