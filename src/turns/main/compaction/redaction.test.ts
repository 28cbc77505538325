import { describe, expect, it } from 'vitest';
import { redactSecretsForCompaction } from './redaction.ts';

const KEY = 'a1B2'.repeat(10);
const pem = (body: string) => `-----BEGIN RSA PRIVATE KEY-----\n${body}\n-----END RSA PRIVATE KEY-----`;

describe('redaction', () => {
  it.each([
    [`${pem('abc')} and ${pem('def')}.`, '[REDACTED KEY] and [REDACTED KEY].'],
    [`-----BEGIN KEY-----\n${KEY}\nrest`, '-----BEGIN KEY-----\n[REDACTED]\nrest'],
    ['AUTHORIZATION : bearer a.b.c next', 'AUTHORIZATION: Bearer [REDACTED] next'],
    ['DB_PASSWORD=hunter2 next', 'DB_PASSWORD: [REDACTED] next'],
    ['{"apiKey" : "k1","client_secret":k2}', '{"apiKey: [REDACTED]","client_secret: [REDACTED]}'],
    ["CONTRASEÑA = 'ñu', private-key:x", "CONTRASEÑA: [REDACTED]', private-key: [REDACTED]"],
    [`(${KEY}==) /${KEY}+b/=`, '([REDACTED]) /[REDACTED]/='],
  ])('takes the values out of %j', (text, redacted) => {
    expect(redactSecretsForCompaction(text)).toBe(redacted);
  });

  it('leaves names, short words and rules alone', () => {
    const text = `The password of STRIPE_API_KEY is in the vault. ${KEY.slice(1)} a${'-'.repeat(60)}`;
    expect(redactSecretsForCompaction(text)).toBe(text);
  });

  it.each([
    ['', '-----BEGIN A-----'],
    ['-----BEGIN A-----', '-----END a-b'],
    ['token', ' '],
    ['auth:', ' '],
    ['a-a-a-a', '-'],
    ['', 'token '],
  ])('gets through %j and a megabyte of %j', (head, unit) => {
    const filler = head + unit.repeat(1e6 / unit.length);
    expect(redactSecretsForCompaction(`${filler}. secret=x`) === `${filler}. secret: [REDACTED]`).toBe(true);
  });
});
