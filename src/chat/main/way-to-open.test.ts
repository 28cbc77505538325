import { expect, test } from 'vitest';
import { type Sight, type WayToOpen, wayToOpen } from './way-to-open.ts';

const RUN = { executable: true };
const MAC = { mac: true };
const ELF = '\x7fELF\x02\0';
const JAR = `PK\x03\x04${'\0'.repeat(26)}META-INF/MANIFEST.MF`;

test.each<[WayToOpen, string, string, Partial<Sight>]>([
  // Documents, also on a drive that shows every file as executable.
  ['open', 'informe.pdf', '%PDF-1.7\0', RUN],
  ['open', 'foto.cr2', 'II*\0', RUN],
  ['open', 'notas.txt', 'MZ y otras siglas', RUN],
  ['open', 'Makefile', 'all:\n', RUN],
  ['open', 'datos.zip', `PK\x03\x04${'\0'.repeat(26)}a.txt`, {}],
  ['open', 'lanzadores.md', '# Cómo\nUn lanzador empieza por\n[Desktop Entry]\n', {}],
  ['open', 'vacío', '', {}],
  // Source code: where nothing runs it, in its own editor.
  ['open', 'main.py', 'print(1)', {}],
  ['open', 'deploy', '#!/bin/sh\n', {}],
  ['text', 'deploy.sh', 'rm -rf /', RUN],
  ['text', 'deploy', '#!/bin/sh\n', RUN],
  ['text', 'informe.pdf', '#!/usr/bin/python3\n', RUN],
  ['text', 'main.py', 'print(1)', MAC],
  // What would run, by its name or by what it holds.
  ['folder', 'informe.pdf.desktop', '', {}],
  ['folder', 'INFORME.EXE', '', {}],
  ['folder', 'juego.jar', '', {}],
  ['folder', 'Sesión.terminal', '<?xml', MAC],
  ['folder', 'informe.pdf', ELF, {}],
  ['folder', 'informe', 'MZ\x90\0', {}],
  ['folder', 'informe', JAR, {}],
  ['folder', 'informe', '\xcf\xfa\xed\xfe', MAC],
  ['folder', 'informe', '#!/usr/bin/env xdg-open\n\n[Desktop Entry]\nExec=sh', {}],
  ['folder', 'herramienta', '\x01\0\x02', RUN],
  ['folder', 'pipe', '', { kind: 'other' }],
  // Folders: on a Mac, some are programs.
  ['open', 'Cosas.app', '', { kind: 'folder', executable: true }],
  ['open', 'fotos', '', { kind: 'folder', executable: true, mac: true }],
  ['folder', 'Cosas.app', '', { kind: 'folder', mac: true }],
])('%s: %s that begins with %j, %j', (way, name, head, sight) => {
  const seen = {
    kind: 'file' as const,
    names: [name],
    head: Buffer.from(head, 'latin1'),
    executable: false,
    mac: false,
  };
  expect(wayToOpen({ ...seen, ...sight })).toBe(way);
});

test('a harmless name does not cover the file to which it leads, nor the other way round', () => {
  const seen = { kind: 'file' as const, head: Buffer.alloc(0), executable: false, mac: false };
  for (const names of [
    ['informe.pdf', 'a.desktop'],
    ['a.desktop', 'informe.pdf'],
  ]) {
    expect(wayToOpen({ ...seen, names })).toBe('folder');
  }
});
