/*
 * Judges the files left behind by saves that were broken off, by looking for the note and for
 * another file that still holds the old text.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { crashMatrix } from '../../../../../test/crash.ts';
import { filesIn, put } from '../../../../../test/files.ts';

// It starts a process for every file operation of a save.
vi.setConfig({ testTimeout: 300_000 });

test('a save that fails or is killed anywhere loses no text, and who is told anything is told where the old one is', () =>
  crashMatrix({
    script: 'explorer',
    act: 'saveNote',
    prepare: ({ root }) => put(root, { 'Web/nota.txt': 'antes' }),
    check({ root, folder }, { confirmed, how }) {
      const { 'Web/nota.txt': note, ...others } = filesIn(root);
      const [old] = Object.entries(others).find(([, text]) => text === 'antes') ?? [];
      // With 'antes' found elsewhere, or the save confirmed, the note must be new and the old text
      // kept. Otherwise the note is untouched, without a second copy.
      expect([note, old === undefined]).toEqual(confirmed || old ? ['del usuario', false] : ['antes', true]);
      if (how !== 'kill' && old) expect(readFileSync(join(folder, 'told'), 'utf8')).toContain(old);
    },
  }));
