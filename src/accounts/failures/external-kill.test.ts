import { expect, test } from 'vitest';
import { cortadoDesdeFuera, errorDeCorteExterno, senalDeSalida } from './external-kill.ts';

test.each<[number | null, string | null, string, boolean]>([
  [null, 'SIGKILL', '', true],
  [null, null, ' \n', true],
  [null, 'SIGKILL', '(node:1) DeprecationWarning: punycode', true],
  [null, 'SIGTERM', 'Error: quota exceeded', false],
  [137, null, '', false],
  [0, null, '', false],
])('code %s, signal %s and %j: cut from outside is %s', (code, signal, stderr, expected) => {
  expect(cortadoDesdeFuera(code, signal, stderr)).toBe(expected);
});

test('an exit code stands for a signal only inside the sandbox wrapper', () => {
  expect([137, 143, 1].map((code) => senalDeSalida(code, null, true))).toEqual(['SIGKILL', 'SIGTERM', null]);
  expect(senalDeSalida(137, null, false)).toBeNull();
  expect(senalDeSalida(137, 'SIGHUP', true)).toBe('SIGHUP');
});

test('a cut run keeps its actions, and only a read-only one may be replayed', () => {
  expect(errorDeCorteExterno('SIGKILL', ['Edit a.ts'], false)).toMatchObject({
    message:
      'El sistema cortó el proceso del agente (SIGKILL), probablemente por falta de memoria. La tarea no falló: se quedó a medias.',
    externalKill: true,
    ZUV_PROCESO_CORTADO: true,
    actions: ['Edit a.ts'],
    safeToReplay: false,
  });
  expect(errorDeCorteExterno(null, undefined, true)).toMatchObject({
    message: expect.stringContaining('del agente, probablemente'),
    actions: [],
    safeToReplay: true,
  });
});
