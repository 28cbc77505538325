import { expect, test } from 'vitest';
import { claimsReview, hasRealContent, isTruncatedReply, lastUserText } from './reply-text.ts';

test.each<[holds: (text: string) => boolean, text: string, expected: boolean]>([
  [hasRealContent, '✓', false],
  [hasRealContent, '👍 …', false],
  [hasRealContent, '@@ZUV:summary:Hecho@@\n✓', false],
  [hasRealContent, 'ñ', true],
  [hasRealContent, '42', true],
  [
    isTruncatedReply,
    'Hecho.\n\nAPI Error: Connection closed mid-response. The response above may be incomplete.',
    true,
  ],
  [isTruncatedReply, 'Respuesta cortada a mitad', true],
  [isTruncatedReply, 'He cortado la respuesta por la mitad', false],
  [claimsReview, 'Codex reviewed\nthe diff.', true],
  [claimsReview, 'Approved by a second reviewer', true],
  [claimsReview, '🤝 Reviews: 2', true],
  [claimsReview, 'I reviewed the plan', true],
  [claimsReview, 'I previewed the plan', false],
  [claimsReview, 'The reviewer reads the code', false],
  [claimsReview, 'Codex review found no issues. Nothing else is left.', true],
  [claimsReview, 'Hecho. No he pasado codex-review, como pediste.', false],
  [claimsReview, 'Hecho. ¿Quieres que pase codex-review?', false],
  [claimsReview, 'codex-review could not run: it is not signed in.', false],
  [claimsReview, 'codex-review no está instalado en este ordenador.', false],
  [claimsReview, 'codex-review no pudo arrancar por problemas de red.', false],
  [claimsReview, 'No hay errores, pero no he pasado codex-review.', false],
  [claimsReview, 'codex-review no ha encontrado problemas.', true],
  [claimsReview, 'Codex review did not find any issues.', true],
  [claimsReview, 'Sin errores, según codex-review.', true],
  [claimsReview, 'codex-review no encontró ningún problema.', true],
  [claimsReview, '- Sin cambios en la API\n- Revisado con codex-review', true],
  [claimsReview, '`codex-review` no está instalado en este ordenador.', false],
  [claimsReview, 'codex-review no se ejecutó: problemas de red.', false],
  [claimsReview, 'codex-review falló: no hay sesión.', false],
])('%o of %j', (holds, text, expected) => {
  expect(holds(text)).toBe(expected);
});

test("the user's words are found behind the notes that followed them", () => {
  const history = [
    { role: 'user', content: 'Uno' },
    { role: 'user', content: 'Dos\n\n[adjuntos]', text: 'Dos' },
    { role: 'assistant', content: 'Hecho' },
    { role: 'user', content: 'nota', _hidden: true },
    { role: 'user', content: 'nota', _system: true },
  ] as const;
  expect(lastUserText(history)).toBe('Dos');
});
