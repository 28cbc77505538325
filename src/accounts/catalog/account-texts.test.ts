/*
 * Checks two pure text functions at the edges of what they accept.
 */
import { expect, test } from 'vitest';
import { fmtReset, redactSubscriptionKeys } from './account-texts.ts';

test('a reset reads as a weekday and a local time, and a broken one as nothing', () => {
  expect(fmtReset(new Date(2026, 0, 5, 9, 7).toISOString())).toMatch(/^reinicia lun,? 09:07$/);
  expect(fmtReset('pronto')).toBe('');
});

test('only a whole key is redacted', () => {
  // Nineteen characters are one short of a key, and the letters before the second prefix leave no
  // word boundary, so both stay.
  const kept = `zuv_${'a'.repeat(19)} mizuv_${'a'.repeat(30)}`;
  const mark = '[clave de suscripciones guardada de forma cifrada]';
  expect(redactSubscriptionKeys(`${kept} <b>zuv_${'a'.repeat(20)}</b> zuv_${'a-_'.repeat(9)}.`)).toBe(
    `${kept} <b>${mark}</b> ${mark}.`,
  );
});
