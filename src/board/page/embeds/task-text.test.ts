/*
 * Checks which texts the parser accepts as a task message, and which id, title and body it reads
 * from them. Each row pairs a text with those three parts, or with null for one that must be
 * refused.
 */
import { expect, test } from 'vitest';
import { parseKbTaskText } from './task-text.ts';

const SPANISH = 'Tarea del tablero Kanban — hazla de verdad ahora:';
const ENGLISH = 'Kanban board task — actually do it now:';
/**
 * Always in English, also under a Spanish head, because the parser accepts either ending whatever
 * the head's language.
 */
const footer = (id: string) => `When you TRULY finish, emit @@ZUV:kanban_done:[${id}]@@`;

test.each([
  [
    `${ENGLISH}\n\n[k1] Pintar — Alta\nDe verde\n\ny azul\n\n${footer('k1')} y más`,
    ['k1', 'Pintar', 'De verde\n\ny azul'],
  ],
  [`${SPANISH}\n\n[k1] Uno — dos — Baja\n\n\n${footer('k1')}`, ['k1', 'Uno — dos', '']],
  [
    `${SPANISH}\n\n[k1] Sin prioridad\nx\n\nCuando TERMINES de verdad, emite @@ZUV:kanban_done:[k1]@@`,
    ['k1', 'Sin prioridad', 'x'],
  ],
  [`${SPANISH}\n\n[k1] Pintar\nx\n\n${footer('k2')}\n\n${footer('k1')}`, ['k1', 'Pintar', `x\n\n${footer('k2')}`]],
  [
    `${SPANISH}\n\n[k1] Pintar — Baja\n  a:\n    - 1\n\n\n[k2] b\n\n${footer('k1')}.\n\n${SPANISH}\n\n${footer('k1')}`,
    ['k1', 'Pintar', `  a:\n    - 1\n\n\n[k2] b\n\n${footer('k1')}.\n\n${SPANISH}`],
  ],
  [`${SPANISH}\n\n[k1] Pintar\nx\n\n${footer('k2')}`, null],
  [`Hola\n${SPANISH}\n\n[k1] Pintar\nx\n\n${footer('k1')}`, null],
  [`${SPANISH}\n\n[K-1] Pintar\nx\n\n${footer('K-1')}`, null],
])('%j', (text, parts) => {
  const task = parseKbTaskText(text);
  // A refused text stays null here, so one comparison serves both kinds of row.
  expect(task && [task.id, task.title, task.body]).toEqual(parts);
});
