import { expect, test } from 'vitest';
import { workspaceCalled } from './workspaces.ts';

/** As a Mac names folders. */
const DESIGN = 'Diseño'.normalize('NFD');

const WORKSPACES = [
  { id: 'w1', name: 'General' },
  { id: 'w2', name: 'web', folder: '/datos/ana/web' },
  { id: 'w3', name: 'web', folder: '/datos/luis/web' },
  { id: 'w4', name: DESIGN, folder: '/datos/diseno-nuevo' },
  { id: 'w5', name: 'tienda', folder: 'C:\\datos\\tienda' },
  { id: 'w6', name: 'Tienda', folder: 'C:\\datos\\ana\\tienda' },
];

/** Of which agents are told the first 200 letters. */
const LONG = { id: 'w7', name: 'x'.repeat(300) };

test.each([
  ['its name', 'General', 'w1'],
  ['a name without case or accents', ' diseno ', 'w4'],
  ['a name whose accent is written in another way', 'Diseño', 'w4'],
  ['the one that is written so, of two that differ by case', 'Tienda', 'w6'],
  ['its folder, of two with one name', '/datos/luis/web/', 'w3'],
  ['the end of its path', 'ana/web', 'w2'],
  ['a folder of Windows', 'ana\\tienda', 'w6'],
  ['the beginning of a very long name', 'x'.repeat(200), 'w7'],
])('a workspace is found by %s', (_what, wished, id) => {
  expect(workspaceCalled([...WORKSPACES, LONG], wished)).toMatchObject({ workspace: { id } });
});

test.each([
  ['web', 'several workspaces are called “web”: name one by its folder, “/datos/ana/web”, “/datos/luis/web”'],
  ['eb', `there is no workspace “eb”, only “General”, “web”, “${DESIGN}”, “tienda”, “Tienda”`],
  ['  ', `there is no workspace “”, only “General”, “web”, “${DESIGN}”, “tienda”, “Tienda”`],
])('"%s" means no single workspace, and the choices are told', (wished, refusal) => {
  expect(workspaceCalled(WORKSPACES, wished)).toEqual({ refusal });
});
