import { expect, test } from 'vitest';
import { parseKbTaskText } from '../../board/page/embeds/task-text.ts';
import type { KanbanCard } from '../../board/records.ts';
import { kbTaskText, managerTaskText } from './task-text.ts';

const texts = { kbLines: (html: string) => html, kbFilePaths: () => [] };

test.each<[title: string, content: string, paths: string[], body: string]>([
  ['Pintar', 'De verde', [], 'De verde'],
  ['Uno — dos — Alta', '', [], ''],
  ['Configura', 'server:\n  port: 443\n\n1. prueba\n2. publica', [], 'server:\n  port: 443\n\n1. prueba\n2. publica'],
  [
    'Dos\nlíneas',
    'x',
    ['/a b.png', '/c.pdf'],
    'x\n\n[Archivos adjuntos en la descripción — ábrelos y léelos como contexto (cualquier formato):\n- /a b.png\n- /c.pdf]',
  ],
])('the task of "%s" is read back as it was written', (title, content, paths, body) => {
  const card = { id: 'k1', title, content, priority: 'none' } as KanbanCard;
  const text = kbTaskText(card, { ...texts, kbFilePaths: () => paths });
  expect(parseKbTaskText(text)).toEqual({ id: 'k1', title: title.replace('\n', ' '), body });
});

test('the manager is told where the files of its card are', () => {
  const card = { id: 'k1', title: 'Resume', content: 'El plan', priority: 'none' } as KanbanCard;
  expect(managerTaskText(card, { ...texts, kbFilePaths: () => ['/plan.pdf'] })).toMatch(
    /\nEl plan\n\n.+\n- \/plan\.pdf\]$/,
  );
});
