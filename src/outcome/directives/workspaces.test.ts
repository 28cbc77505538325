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

const ODD = [
  // Agents are told its first 200 letters.
  { id: 'w7', name: 'x'.repeat(300) },
  { id: 'w8', name: 'Mi web' },
];

test.each([
  ['its name', 'General', 'w1'],
  ['a name without case or accents', ' diseno ', 'w4'],
  ['a name whose accent is written in another way', 'Diseño', 'w4'],
  ['the one that is written so, of two that differ by case', 'Tienda', 'w6'],
  ['its folder, of two with one name', '/datos/luis/web/', 'w3'],
  ['the end of its path', 'ana/web', 'w2'],
  ['a folder of Windows', 'ana\\tienda', 'w6'],
  ['a name whose blanks are of another kind', 'Mi\u00a0 web', 'w8'],
  ['the beginning of a very long name', 'x'.repeat(200), 'w7'],
  ['that beginning with the sign that there is more', `${'X'.repeat(200)}…`, 'w7'],
  ['the whole of it', 'x'.repeat(300), 'w7'],
])('a workspace is found by %s', (_what, wished, id) => {
  expect(workspaceCalled([...WORKSPACES, ...ODD], wished)).toMatchObject({ workspace: { id } });
});

test.each([
  ['web', 'several workspaces are called “web”: name one by its folder, “/datos/ana/web”, “/datos/luis/web”'],
  ['eb', `there is no workspace “eb”, only “General”, “web”, “${DESIGN}”, “tienda”, “Tienda”`],
  ['  ', `there is no workspace “”, only “General”, “web”, “${DESIGN}”, “tienda”, “Tienda”`],
])('"%s" means no single workspace, and the choices are told', (wished, refusal) => {
  expect(workspaceCalled(WORKSPACES, wished)).toMatchObject({ refusal });
});
