/*
 * Pins down how a model's free-form answer becomes a flow: first the JSON object is cut out of the
 * text, then its nodes and links are filtered and renumbered. The cases work on plain values,
 * without a model or a disk. The expected counts of dropped items add up nodes and links, so a
 * change to either filter shows there.
 */
import { expect, test } from 'vitest';
import { extrae, normaliza } from './design.ts';

const nodes = (...ids: unknown[]) => ids.map((id) => ({ id, tipo: 'paso', titulo: `t${id}` }));

// The cut runs from the first `{` to the last `}`. One object in a list comes out whole, two leave
// `{…}, {…}`, which is no JSON, and `} {` gives an empty slice because its end lies before its
// start.
test.each([
  ['Aquí está:\n```json\n{"a": {"b": 1}}\n```', { a: { b: 1 } }],
  ['[{"a": 1}]', { a: 1 }],
  ['[{"a": 1}, {"a": 2}]', undefined],
  ['No puedo.', undefined],
  ['} {', undefined],
])('the object in %j', (answer, object) => {
  expect(extrae(answer)).toEqual(object);
});

test('what the model wrote becomes a sound flow, and what was dropped is counted', () => {
  // Two of five nodes stay: the number 1 and the text '1' are the same id, a null text is refused,
  // and a blank title becomes 'Paso 2'. One of four links stays, as the others are a repeat, a
  // loop and a link to a dropped node. That makes 3 + 3 = 6.
  const written = {
    titulo: ' Alta\u0000 de clientes ',
    nodos: [
      { id: 1, tipo: 'inicio', titulo: 'Empezar', texto: ' a\tb ' },
      { id: '1', tipo: 'paso', titulo: 'repetido' },
      { id: 'x', tipo: 'accion', titulo: ' ' },
      { id: 'y', titulo: 'con texto nulo', texto: null },
      'nada',
    ],
    enlaces: [
      { de: 1, a: 'x' },
      { de: '1', a: 'x' },
      { de: 'x', a: 'x' },
      { de: 'x', a: 'y' },
    ],
  };
  expect(normaliza(written, '')).toEqual({
    ok: true,
    flujo: {
      titulo: 'Alta de clientes',
      nodos: [
        { id: 'n1', tipo: 'inicio', titulo: 'Empezar', texto: 'a\tb' },
        { id: 'n2', tipo: 'paso', titulo: 'Paso 2', texto: '' },
      ],
      enlaces: [{ de: 'n1', a: 'n2' }],
      descartados: 6,
    },
  });
  expect(normaliza(written, 'Otro')).toMatchObject({ flujo: { titulo: 'Otro' } });
});

test('forty nodes stay, and links to the others go', () => {
  const ids = Array.from({ length: 45 }, (_, at) => at);
  // The link 38→39 joins the last two nodes kept, while 39→40 points past them: five nodes and one
  // link are dropped.
  const enlaces = [38, 39].map((de) => ({ de, a: de + 1 }));
  const answer = normaliza({ nodos: nodes(...ids), enlaces }, '');
  expect(answer).toMatchObject({ flujo: { titulo: 'Flujo', nodos: { length: 40 }, enlaces: [{}], descartados: 6 } });
});

test.each([
  [{}, 'ningún nodo'],
  [{ nodos: nodes('a'), enlaces: null }, 'las conexiones con un formato no válido'],
  [{ nodos: nodes('', null) }, 'nodos válidos'],
])('%j makes no flow', (written, why) => {
  expect(normaliza(written, '')).toEqual({ ok: false, error: expect.stringContaining(why) });
});
