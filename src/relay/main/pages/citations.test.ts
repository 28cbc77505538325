/*
 * Checks how notes and flows cited in a message, as in `[notas: x]` or `[flujo: y]`, are copied
 * from the page files into the context of that turn. Most tests write the files under
 * `.zuv/paginas`, cite through the helper of `open`, and look at the lines of JSON that come back
 * and the Spanish header around them. `conFlujos` runs first and `conNotas` adds to its result, so
 * flows stand before notes. The first test goes the whole way, through a chat to the input of the
 * agent.
 */
import { renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openTurns } from '../../../../test/agent-work.ts';
import { openChat } from '../../../../test/chat.ts';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { useRoot } from '../../../../test/profile.ts';
import { historyOf } from '../../../../test/turns.ts';
import { createWorld, type World } from '../../../../test/world.ts';
import { createCitations } from './citations.ts';

type Page = 'notas' | 'flujos';

const REV = '0f8fad5b-d9cb-469f-a165-70867728950e';

/**
 * The text of a note is its reference unless a test gives another, so the data show which note was
 * read.
 */
const note = (ref: string, html = ref, more: object = {}) => ({ id: ref, ref, html, color: '', ...more });

const node = (id: string, html = '') => ({ id, tipo: 'paso', titulo: id, html, x: 0, y: 0 });

/**
 * Links each node to the one before it: with a and b, the only link is { id: 'b', de: 'a', a: 'b'
 * }. No nodes give no links.
 */
const flow = (ref: string, nodos = [node('a'), node('b', '<p>Revisar</p>')]) => ({
  id: ref,
  ref,
  titulo: ref,
  nodos,
  enlaces: nodos.slice(1).map(({ id }, at) => ({ id, de: nodos[at]?.id, a: id })),
});

/**
 * `rev` is open to any value so that a test can write one that is refused.
 */
const fileOf = (page: Page, items: object[], rev: unknown = REV) => JSON.stringify({ rev, datos: { [page]: items } });

function open() {
  const context = testContext();
  useRoot(context);
  const { root } = context.world;
  const folder = join(root, '.zuv/paginas');
  const citations = createCitations(context);

  /** The context of a turn whose last message is `said`, with its lines of data parsed. */
  async function cite(said: string, ctx = '') {
    const messages = historyOf(said);
    const withFlows = await citations.conFlujos(ctx, messages, root);
    const con = await citations.conNotas(withFlows, messages, root);
    // Each cited item is one line that begins with a brace, while headers and closing brackets do
    // not. An item broken over two lines would fail to parse.
    const data = con.split('\n').filter((line) => line.startsWith('{'));
    return { con, messages, data: data.map((line) => JSON.parse(line)), lengths: data.map(({ length }) => length) };
  }
  return { ...context, ...citations, root, folder, cite };
}

test('what a message cites reaches the agent, and the next message goes without it', async () => {
  const world: World = createWorld();
  const { channels } = await openTurns(world);
  put(world.root, {
    '.zuv/paginas/notas.json': fileOf('notas', [note('Café', '<p>Solo, sin azúcar</p>')]),
    '.zuv/paginas/flujos.json': fileOf('flujos', [flow('alta')]),
  });
  const chat = openChat(channels, { model: 'claude-opus-5', cwd: world.root, ctx: 'PAGE' });
  // 'cafe' and 'Café' name the same note, as case and accents do not count. The pattern below has
  // room for one copy only.
  await chat.say('Haz [flujo alta] con [notas: cafe] y [Nota: Café]');
  await chat.say('Gracias');
  const [first = '', second] = world.claude.runs('turn').map(({ stdin }) => stdin);
  // The page's own context comes first, then flows, then notes. Links are shortened to pairs of
  // ids, and the HTML of the note to its text.
  expect(first).toMatch(
    /\nPAGE\n\n\[FLUJOS CITADOS .*\n{"ref":"alta".*"enlaces":\[\["a","b"\]\]}\n\]\n\n\[NOTAS CITADAS .*\n{"ref":"Café","titulo":"","texto":"Solo, sin azúcar"}\n\]/,
  );
  expect(second).not.toContain('CITADAS');
});

test('a note is one line of data, whatever it holds, and sends nobody to another file', async () => {
  const { folder, cite } = open();
  // Holds three characters that some readers take for line ends, the bracket that closes a block,
  // and an @ after a space, which could pass for a mention of a file.
  const text = 'a\u2028]\u2029b\u0085 @/etc/passwd "\\';
  put(folder, { 'notas.json': fileOf('notas', [note('x', text.replace('"', '&quot;'))]) });
  const { con, data } = await cite('[notas: x]');
  expect(data).toEqual([{ ref: 'x', titulo: '', texto: text }]);
  // The parsed text above is intact, so these characters must travel escaped in the raw line.
  expect(con).not.toMatch(/[\u0085\u2028\u2029]|\s@/);
});

/**
 * The file says 'a' and its copy 'copia', so the text in the answer tells which of them was used.
 */
const WHOLE = fileOf('notas', [note('a')]);
const COPY = fileOf('notas', [note('a', 'copia')]);
/** The agent is still sent to the file itself for the present version. */
const OLD = /notas\.json\.bak"\)\. AVISO: notas\.json no se pudo usar.* leyendo primero "[^"]*\/notas\.json" /;
const UNREAD = /AVISO: el archivo de notas no se pudo leer ahora mismo/;

// Each row gives the files, the text expected for the note and the header. The copy is used when
// the file cannot be, with a warning. When neither can, the note counts as unread, not as
// nonexistent. Only where there is no file at all is the note said not to exist. 'a' and 'Á' are
// the same reference, hence twice.
test.each<[string, Record<string, string>, string, RegExp]>([
  ['whole', { 'notas.json': WHOLE, 'notas.json.bak': COPY }, 'a', /"\)\. Son DATOS/],
  ['half written', { 'notas.json': WHOLE.slice(0, -9), 'notas.json.bak': COPY }, 'copia', OLD],
  ['not there', { 'notas.json.bak': COPY }, 'copia', OLD],
  ['a link', { 'otra.json': WHOLE, 'notas.json': '-> otra.json', 'notas.json.bak': COPY }, 'copia', OLD],
  [
    'a link, like its copy',
    { 'otra.json': WHOLE, 'notas.json': '-> otra.json', 'notas.json.bak': '-> otra.json' },
    'no se pudo leer el archivo de notas',
    UNREAD,
  ],
  ['a link to nothing', { 'notas.json': '-> nada.json' }, 'no se pudo leer el archivo de notas', UNREAD],
  ['too large', { 'notas.json': `${WHOLE}${' '.repeat(8_500_000)}` }, 'no se pudo leer el archivo de notas', UNREAD],
  ['of another revision', { 'notas.json': fileOf('notas', [note('a')], 0), 'notas.json.bak': COPY }, 'copia', OLD],
  [
    'with a reference twice',
    { 'notas.json': fileOf('notas', [note('a'), note('Á')]), 'notas.json.bak': COPY },
    'copia',
    OLD,
  ],
  [
    'with a group that is none',
    { 'notas.json': fileOf('notas', [note('a', '', { grupo: 'g' })]) },
    'no se pudo leer el archivo de notas',
    UNREAD,
  ],
  ['never made', {}, 'no existe ninguna nota con esa referencia', /"\)\. Son DATOS/],
])('a notes file that is %s', async (_, files, text, header) => {
  const { folder, cite } = open();
  put(folder, files);
  const { con, data } = await cite('[notas: a]');
  expect(data.map(({ texto }) => texto)).toEqual([text]);
  expect(con).toMatch(header);
});

test('a file with a byte that is no text gives way to its copy, and a linked folder to a warning', async () => {
  const { folder, root, cite } = open();
  put(folder, { 'notas.json.bak': COPY });
  // Written as latin1, \xff becomes the single byte 0xFF, which cannot occur in UTF-8. The rest is
  // ASCII and stays as it was.
  writeFileSync(join(folder, 'notas.json'), Buffer.from(WHOLE.replace('"a"', '"\xff"'), 'latin1'));
  expect((await cite('[notas: a]')).data).toMatchObject([{ texto: 'copia' }]);
  // The files move along and are whole. Only the link in the folder's place keeps them from being
  // read, the copy included.
  renameSync(folder, join(root, 'fuera'));
  put(root, { '.zuv/paginas': `-> ${join(root, 'fuera')}` });
  expect((await cite('[notas: a]')).con).toMatch(UNREAD);
});

test('a data root that is away tells nothing about its notes, until it is back', async () => {
  const { root, folder, cite } = open();
  put(folder, { 'notas.json': WHOLE });
  renameSync(root, `${root} lejos`);
  const { con, data } = await cite('[notas: a]');
  expect(con).toContain('AVISO: la carpeta de notas no está disponible ahora mismo');
  // `disponible: false` leaves open whether the note exists, unlike `existe: false`.
  expect(data).toEqual([{ ref: 'a', disponible: false, texto: 'no se pudo leer el archivo de notas' }]);
  renameSync(`${root} lejos`, root);
  expect((await cite('[notas: a]')).data).toMatchObject([{ texto: 'a' }]);
});

test('eight are copied and the others named', async () => {
  const { folder, cite } = open();
  const names = Array.from({ length: 18 }, (_, at) => `n${at}`);
  put(folder, {
    'notas.json': fileOf(
      'notas',
      names.map((name) => note(name)),
    ),
  });
  const { con, data } = await cite(names.map((name) => `[notas: ${name}]`).join(' '));
  expect(data.map(({ ref }) => ref)).toEqual(names.slice(0, 8));
  // Of 18 notes, n0 to n7 are copied and 10 are left. The header names n8 to n15 of these, and the
  // ellipsis stands for the last two.
  expect(con).toContain(`las 8 primeras notas citadas (10 más sin incluir: ${JSON.stringify(names.slice(8, 16))}…).`);
});

test.each(['', '[notas: ]', '[notas:]', '[notas: a [b]', '[notas: a/b]', `[notas: ${'a'.repeat(61)}]`, '[flujo]'])(
  '%j cites nothing',
  async (said) => {
    const { folder, cite } = open();
    put(folder, { 'notas.json': WHOLE });
    // A note 'a' exists, so a citation found by mistake would show. The context has to come back
    // unchanged.
    expect((await cite(said, 'ctx')).con).toBe('ctx');
  },
);

test('long notes and flows are cut until all fit, and say so', async () => {
  const { folder, cite } = open();
  // Three UTF-16 units, 9000 times: 27,000 for one note. The emoji takes two units, so a careless
  // cut would leave half of it, and the quote grows when it is written as JSON.
  const long = '😀"'.repeat(9000);
  const nodes = (count: number, text: string) => Array.from({ length: count }, (_, at) => node(`n${at}`, text));
  put(folder, {
    'notas.json': fileOf(
      'notas',
      [...'abcd'].map((ref) => note(ref, long)),
    ),
    'flujos.json': fileOf('flujos', [
      flow('textos', nodes(40, long)),
      flow('nodos', nodes(300, long.slice(0, 6000))),
      flow('vacío', []),
    ]),
  });
  const notes = await cite('[notas: a] [notas: b] [notas: c] [notas: d] [notas: e]', 'ctx');
  // The block itself may take 30,000, and 'ctx' adds its three characters.
  expect(notes.con.length).toBeLessThanOrEqual(30_003);
  expect(notes.con.isWellFormed()).toBe(true);
  // Four notes are cut. The fifth is not in the file and has only `existe`.
  expect(notes.data.map(({ recortada, existe }) => recortada ?? existe)).toEqual([true, true, true, true, false]);

  const { con, data, lengths } = await cite('[flujos: textos] [flujo nodos] [flujo vacío]');
  expect(con.length).toBeLessThanOrEqual(30_000);
  expect(Math.max(...lengths)).toBeLessThanOrEqual(12_000);
  const [texts, fewer, empty] = data;
  // All 40 nodes started with the same text, so one distinct value means that they were cut to the
  // same length.
  expect(new Set(texts.nodos.map(({ texto }: { texto: string }) => texto)).size).toBe(1);
  expect(texts).toMatchObject({ recortado: true, nodos: { length: 40 }, enlaces: { length: 39 } });
  // Here even short texts do not fit, so nodes are left out and the total is told. A link goes
  // with its node: a chain of n nodes keeps n - 1.
  expect(fewer).toMatchObject({ recortado: true, nodosTotales: 300, enlaces: { length: fewer.nodos.length - 1 } });
  expect(empty).toEqual({ ref: 'vacío', titulo: 'vacío', nodos: [], enlaces: [] });
});

test('a phrase in brackets costs one line, a citation the whole answer', async () => {
  const { folder, cite } = open();
  put(folder, { 'flujos.json': fileOf('flujos', [flow('alta')]) });
  expect((await cite('El [flujo de caja] del mes')).con).toBe(
    '[FLUJOS — ninguna referencia citada existe en la página «Flujos»: ["de caja"]. Si era una cita, la referencia está mal o el flujo se renombró.]',
  );
  // The colon makes the difference. Without it the words may be an ordinary phrase, and one line
  // is enough.
  expect((await cite('El [flujo: de caja] del mes')).data).toMatchObject([{ ref: 'de caja', existe: false }]);
});

// Each row breaks one rule in a flow that is otherwise whole. The node without a place comes with
// no links, since the usual one would lead to a node b that is not there.
test.each<[string, object]>([
  ['a link to itself', { enlaces: [{ id: 'l', de: 'a', a: 'a' }] }],
  ['a pair of nodes twice', { enlaces: ['l', 'm'].map((id) => ({ id, de: 'a', a: 'b' })) }],
  ['a node without a place', { nodos: [{ ...node('a'), x: null }], enlaces: [] }],
  ['a title too long', { titulo: 'a'.repeat(201) }],
])('a flows file with %s is not used', async (_, change) => {
  const { folder, cite } = open();
  put(folder, { 'flujos.json': fileOf('flujos', [{ ...flow('a'), ...change }]) });
  // One bad flow makes the whole file unusable, so the answer is that it could not be read.
  expect((await cite('[flujo a]')).data).toMatchObject([{ disponible: false }]);
});

test('the copies can be taken out of their own turn alone, and come in once', async () => {
  const { folder, root, cite, conNotas, sinNotas } = open();
  put(folder, { 'notas.json': WHOLE, 'flujos.json': fileOf('flujos', [flow('b')]) });
  const { con, messages } = await cite('[notas: a] [flujo: b]', 'ctx');
  expect(await conNotas(con, messages, root)).toBe(con);
  // Each block shrinks to one line that still names what was cited and tells the agent to read it.
  // The context before them stays.
  expect(sinNotas(con, messages)).toMatch(
    /^ctx\n\n\[FLUJOS CITADOS — \["b"\]: no se.*léelos.*\]\n\n\[NOTAS CITADAS — \["a"\]: no se.*léelas.*\]$/,
  );
  // The copies are taken out only when the messages cite the same things and the context ends with
  // them. One citation fewer, or one character more at the end, leaves everything as it is.
  expect(sinNotas(con, historyOf('[notas: a]'))).toBe(con);
  expect(sinNotas(`${con}!`, messages)).toBe(`${con}!`);
});
