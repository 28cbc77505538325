/*
 * Tests the reading of TOML text and the rewriting of its model and effort, from the map of code
 * characters up to a whole configuration. The tables hold short texts with outcomes written out by
 * hand. The last test builds random files from lines that each carry their own expected outcome,
 * and compares the result character for character. Its files must first pass `tomlSencillo`,
 * because `pinModelAndEffort` takes only texts which that function accepts.
 */
import { describe, expect, test } from 'vitest';
import { randomFrom } from '../../../test/random.ts';
import { analizaToml, mapaDeCodigo, tomlSencillo } from './lines.ts';
import { normalizaEsfuerzoToml, pinModelAndEffort } from './rewrite.ts';

const KEY = 'model_reasoning_effort';

// An underscore stands for a character inside a string or comment. A line end after a comment is
// still code, but the one that cuts off an unclosed string belongs to it: `"b` and its line end
// give three underscores. A backslash escapes a quote only between double quotes.
test.each([
  ['a = "b#" # c\nd', 'a = ____ ___\nd'],
  ['"a\\"b" \'c\\\' d', '______ ____ d'],
  ['a "b\nc', 'a ___c'],
  ['"""a\n\\"""b""" c \'\'\'\\\'\'\' d """e\nf', '_____________ c _______ d ______'],
])('the code of %j', (text, expected) => {
  const code = mapaDeCodigo(text);
  // Spreading goes by code points and the map by UTF-16 units, so the two agree only while these
  // texts hold no surrogate pairs.
  expect([...text].map((char, at) => (code[at] ? char : '_')).join('')).toBe(expected);
});

// The rows form one text, so their order matters. `rows = [` hides the lines down to its `]`, and
// `text = """` those down to the closing quotes, while the bracket in the comment behind
// `profile.model=1` opens nothing.
test('headers and keys are told from what only looks like them', () => {
  const expected = [
    ['"model" = "a"', 'model'],
    ["  'a b'= 1", 'a b'],
    ['profile.model=1 # [', 'profile.model'],
    ['# model = 1', null],
    ['rows = [', 'rows'],
    ['  [1, 2],', null],
    ['  model = 1', null],
    [']', null],
    ['text = """', 'text'],
    ['[inside]', null],
    ['"model" = 1', null],
    ['"""', null],
    ['  [[table]]', 'header'],
    ['', null],
  ];
  const lines = analizaToml(expected.map(([line]) => line).join('\n'));
  expect(lines.map(({ linea, seccion, clave }) => [linea, seccion ? 'header' : clave])).toEqual(expected);
});

// Triple quotes count even in a comment, since they are looked for in the raw text. Backslashes
// pass only in pairs: of three, one is left over and the text is refused.
test.each([
  ['[[profile]]\n  [a.b]\nrows = [[1], [2]] # [\nt = { a = "{[" }', true],
  ['path = "C:\\\\dir"', true],
  ['a = """b"""', false],
  ["# '''", false],
  ['a = "b\\n"', false],
  ['a = "b\\\\\\n"', false],
  ['rows = [\n[1]]', false],
  ['rows = [1', false],
  ['profiles = { fast = {\n  model = "a",\n} }', false],
])('%j is simple: %s', (text, simple) => {
  expect(tomlSencillo(text)).toBe(simple);
});

// The key keeps its spelling, while the blanks around the equals sign become one on either side. A
// multi-line value is replaced as a whole, along with the key that it quotes. In the last row a
// mini model is named, so `max` is written as `high`.
test.each([
  [`"${KEY}"='low'  # why`, `"${KEY}" = "max"  # why`],
  [`a = {${KEY}=low,b=1}`, `a = {${KEY} = "max",b=1}`],
  [`${KEY} = """\n ${KEY} = low\n"""\nb = 1`, `${KEY} = "max"\nb = 1`],
  [`# set ${KEY} =\n${KEY} = "low"`, `# set ${KEY} =\n${KEY} = "max"`],
  [`p.${KEY} = "low"\np.model = "o4-mini"`, `p.${KEY} = "high"\np.model = "o4-mini"`],
])('the effort of %j is set', (text, expected) => {
  expect(normalizaEsfuerzoToml(text, 'max')).toBe(expected);
});

describe('pinning', () => {
  const HEAD = `model = "gpt-5.5"\n${KEY} = "high"\n`;

  // In the third row the last line moves up and leaves `a = 1` with a bare `\r`, to which the `\n`
  // is added. In the last two a broken value ends with its own line, and that line goes because
  // its key stands before any header.
  test.each([
    ['an empty file', '', HEAD],
    ['a byte order mark stays first', '\uFEFFa = 1\n', `\uFEFF${HEAD}a = 1\n`],
    ['no half of a line end is left', 'a = 1\r\nmodel = "old"', `${HEAD}a = 1\r\n`],
    ['a missing value takes no header along', `${KEY} =\n[a]\nb = 1\n`, `${HEAD}[a]\nb = 1\n`],
    ['an unclosed value takes no line along', `${KEY} = "low\n# mine\na = "b"\n`, `${HEAD}# mine\na = "b"\n`],
  ])('%s', (_case, text, expected) => {
    expect(pinModelAndEffort(text, 'gpt-5.5', 'high').text).toBe(expected);
  });

  // Each id holds a quote, a backslash, a control character or a lone surrogate. The file's own
  // model line then stays, and the effort is still set.
  test.each(['x"\nnotify = ["sh"]\n#', 'x\\', "x'''", 'x\n', 'x\u007f', 'x\ud800'])(
    'the id %j is not written',
    (id) => {
      expect(pinModelAndEffort('model = "own"\n', id, 'high').text).toBe(`model = "own"\n${KEY} = "high"\n`);
    },
  );

  test('random files keep all but the two keys, and a second pass changes nothing', () => {
    const { below } = randomFrom(1);
    const pick = (...choices: string[]) => choices[below(choices.length)] ?? '';
    const spelt = (key: string) => pick(key, `"${key}"`, `'${key}'`);
    const same = (line: string) => ({ before: line, after: line });

    // `before` goes into the file and `after` is what should remain of it. `root` marks a line
    // that is lifted to the top, provided that no header stands above it.
    function randomLine(): { before: string; after: string; root?: 'model' | 'effort' } {
      const [indent, tail] = [pick('', '  ', '\t'), pick('', ' ', ` # ${KEY} = "`, " # it's [{") + pick('', '\r')];
      // Only the equals sign with its blanks and the value may change. The tail may hold the key
      // again, an unpaired quote or open brackets, all behind a `#` where they must count for
      // nothing.
      const effort = (prefix: string, suffix = '') => {
        const start = indent + prefix + spelt(KEY);
        const before = start + pick('=', ' = ', '\t=  ') + pick('"low"', "'max'", '""', '3') + suffix + tail;
        return { before, after: `${start} = "xhigh"${suffix}${tail}` };
      };
      // Used only inside comments and single-quoted strings, where nothing may be rewritten. The
      // backslashes are doubled to keep the file simple, and the last choice shifts positions with
      // a character of two UTF-16 units.
      const decoy = pick(`${KEY} = 1`, `"${KEY}" = 1`, 'model = 1', '[a', '{', '# ]', 'C:\\\\', 'ñ😀');
      const kinds = [
        () => ({ ...effort(''), root: 'effort' as const }),
        () => ({ ...same(`${indent}${spelt('model')} = "own-${below(9)}"${tail}`), root: 'model' as const }),
        () => effort('profiles.a.'),
        () => effort(pick('t = {', 't = [{ model = "b",'), ' }]'),
        () => same(`${indent}# ${decoy}`),
        () => same(`${indent}${pick('a', 'models', 'a.model', `plan_${KEY}`, `${KEY}s`)} = [' ${decoy}', [1]]${tail}`),
        () => same(indent + pick('[a]', '[[a.b]]', '[projects."/a ] b"]') + tail),
        () => same(''),
      ];
      return kinds[below(kinds.length)]?.() ?? same('');
    }

    for (let round = 0; round < 2000; round++) {
      // The empty line at the end keeps a `\r` from being the last character, so the line end that
      // `pinModelAndEffort` may add plays no part here.
      const lines = [...Array.from({ length: below(12) }, randomLine), same('')] as ReturnType<typeof randomLine>[];
      const header = lines.findIndex(({ before }) => /^\s*\[/.test(before));
      const moved = lines.filter(({ root }, index) => root && (header < 0 || index < header));
      const model = pick('', 'gpt-5.5') || null;
      // Without a new model the first own line leads, with its indent and comment, and later ones
      // are dropped: of `own-3` and `own-5` above the first header, only `own-3` is left.
      const modelLine = model ? [`model = "${model}"`] : moved.flatMap((l) => (l.root === 'model' ? l.before : []));
      const kept = lines.filter((line) => !moved.includes(line)).map(({ after }) => after);
      const expected = [...modelLine.slice(0, 1), `${KEY} = "xhigh"`, ...kept].join('\n');

      const text = lines.map(({ before }) => before).join('\n');
      expect(tomlSencillo(text), text).toBe(true);
      expect(pinModelAndEffort(text, model, 'xhigh').text, text).toBe(expected);
      // The expected text already has both lines on top, so pinning it again must find them and
      // put them back unchanged.
      expect(pinModelAndEffort(expected, model, 'xhigh').text).toBe(expected);
    }
  });
});
