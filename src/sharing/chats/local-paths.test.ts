import { expect, test } from 'vitest';
import { hidingPaths } from './local-paths.ts';

const hide = hidingPaths(['/media/ana/Datos/', '/srv/casas/ana', '']);
const H = '<ruta local oculta>';

test.each([
  // A path may hold blanks, so the rest of its line goes with it.
  ['Hecho: /home/otro/a.ts ya compila\nY listo', `Hecho: ${H}\nY listo`],
  ['En `/tmp/x y` y "/Users/ana/b"', `En \`${H}\` y "${H}"`],
  ['file:///var/log, [~/Notas] (~/b) sigue', `${H}] (${H}) sigue`],
  ['/opt', H],
  // The user's own folders go by their names, wherever they lie and stand.
  ['cwd=/srv/casas/ana/Proyecto', `cwd=${H}`],
  ['file:///media/ana/Datos/Obra', H],
  ['En /srv/casas/anabel y /media/otra', 'En /srv/casas/anabel y /media/otra'],
  // No paths of this computer.
  ['fijo/variable, y/o, 1/2', 'fijo/variable, y/o, 1/2'],
  ['https://example.org/home/a y /variable', 'https://example.org/home/a y /variable'],
  ['src/bin/x ./var/y a~/b', 'src/bin/x ./var/y a~/b'],
])('%s', (text, expected) => {
  expect([hide(text), hide(hide(text))]).toEqual([expected, expected]);
});
