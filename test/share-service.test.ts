import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { expect, test } from 'vitest';
import { httpsClient } from '../src/base/main/https.ts';
import { MiB } from '../src/base/sizes.ts';
import { SHARE_LABELS } from '../src/vault/shares/labels.ts';
import { type SharePerson, type ShareRoute, startShareService } from './share-service.ts';

const ID = 'a'.repeat(32);
const CHAT = { title: 'Obra', messages: [], ctx: null };

/** As an installation asks, once. */
async function ask({ email, key, services }: SharePerson, route: ShareRoute, body: object = {}) {
  const answer = await httpsClient({
    url: services.endpoints.shareService + route,
    method: 'POST',
    headers: { Authorization: `Basic ${Buffer.from(`${email}:${key}`).toString('base64')}` },
    body: JSON.stringify(body),
    timeoutMs: 5000,
    maxBytes: MiB,
  });
  return JSON.parse(answer.body.toString());
}

const hash = (...parts: (Buffer | string)[]) =>
  createHash('sha256')
    .update(Buffer.concat(parts.map(Buffer.from)))
    .digest('hex');
const der = (key: KeyObject) => key.export({ type: 'spki', format: 'der' });

/** Publishes the keys of a new installation. */
async function publish(person: SharePerson) {
  const enc = der(generateKeyPairSync('x25519').publicKey);
  const signing = generateKeyPairSync('ec', { namedCurve: 'prime256v1' });
  const sigPub = der(signing.publicKey);
  const keyId = hash(enc, Buffer.alloc(1), sigPub).slice(0, 32);
  const prove = (...parts: unknown[]) =>
    sign('sha256', Buffer.from(parts.join('|')), signing.privateKey).toString('base64');
  const keys = { keyId, enc: enc.toString('base64'), sigPub: sigPub.toString('base64') };
  const keyProof = prove(SHARE_LABELS.keyProof, keyId, hash(enc), hash(sigPub));
  expect(await person.call('/share/key-put', { ...keys, keyProof: prove('other') })).toMatchObject({ ok: false });
  expect(await person.call('/share/key-put', { ...keys, keyProof })).toEqual({ ok: true });
  return { ...keys, prove };
}

test('knows a person by any spelling, answers lost ones the same again, and can be restored from a copy', async () => {
  const service = await startShareService();
  const ana = service.join('ana@example.org');
  const eva = service.join('Eva@Example.org');
  expect(service.join(' ANA@example.org').key).toBe(ana.key);
  await expect(ask({ ...ana, key: 'other' }, '/share/inbox')).rejects.toThrow();

  service.fail('lost', { times: 1, route: '/share/create', who: ana.email });
  const request = { ...CHAT, email: 'eva@example.org ', opId: ID };
  await expect(ask(ana, '/share/create', request)).rejects.toThrow();
  const made = await ask(ana, '/share/create', request);
  expect(made).toEqual({ ok: true, shareId: expect.stringMatching(/^[0-9a-f]+$/), to: 'Eva@Example.org' });
  expect(await ask(eva, '/share/inbox')).toEqual({ ok: true, items: [{ shareId: made.shareId }] });

  const then = service.copy();
  const change = { ...CHAT, shareId: made.shareId, title: 'Plan', baseRev: 1 };
  expect(await ask(eva, '/share/put', change)).toEqual({ ok: true, rev: 2 });
  expect(await ask(ana, '/share/put', change)).toEqual({ ok: false, error: 'stale', rev: 2 });
  service.goBack(then);
  expect(await ask(ana, '/share/get', change)).toMatchObject({
    title: 'Obra',
    rev: 1,
    members: [ana.email, eva.email],
  });
  expect(service.requests.filter(({ who }) => who === eva.email).map(({ route }) => route)).toEqual([
    '/share/inbox',
    '/share/put',
  ]);
});

test('keeps only vault revisions that a published key of the sender has signed, and tells who ended a share', async () => {
  const service = await startShareService();
  const [ana, eva] = [service.join('ana@example.org'), service.join('eva@example.org')];
  const [keys, stranger] = [await publish(ana), await publish(eva)];
  const creation = { email: eva.email, label: 'acme', blob: 'AA==', wraps: [], ownerKeyId: keys.keyId, createId: ID };
  const signed = (by: typeof keys, id: string, rev: number, blob: string) => by.prove(id, 1, rev, hash(blob));
  expect(await ana.call('/share/vault-create', { ...creation, sig: signed(stranger, 'new', 1, 'AA==') })).toMatchObject(
    {
      error: 'bad_signature',
    },
  );
  const created = await ana.call('/share/vault-create', { ...creation, sig: signed(keys, 'new', 1, 'AA==') });
  const shareId = String(created.shareId);
  const put = { shareId, blob: 'BB==', baseRev: 1, ver: 1 };
  expect(await eva.call('/share/vault-put', { ...put, sig: signed(keys, shareId, 2, 'BB==') })).toMatchObject({
    ok: false,
  });
  expect(await eva.call('/share/vault-put', { ...put, sig: signed(stranger, shareId, 2, 'BB==') })).toMatchObject({
    rev: 2,
  });
  const revision = { rev: 2, signerPub: stranger.sigPub, ownerEmail: ana.email, ownerUid: Number(ana.uid) };
  expect(await ana.call('/share/vault-get', { shareId })).toMatchObject(revision);

  expect(await eva.call('/share/vault-revoke', { shareId })).toMatchObject({ error: 'not_found' });
  expect(await eva.call('/share/vault-leave', { shareId })).toEqual({ ok: true });
  expect(await ana.call('/share/vault-gone')).toMatchObject({ items: [{ shareId }] });
});

test('keeps what a linked phone says until its installation has it, and brings each piece of a reply once', async () => {
  const service = await startShareService();
  const ana = service.join('ana@example.org');
  const { keyId, prove } = await publish(ana);
  const phone = service.phone('42');
  phone.say('Nobody hears this');
  phone.link('the-keyZUV');
  const updateId = phone.say('Hola');
  const apiHash = hash('the-keyZUV');
  const proof = (purpose: string, subject: unknown) => ({
    deviceId: keyId,
    deviceSig: prove(SHARE_LABELS.deviceProof, purpose, keyId, subject),
  });
  const poll = { apiHash, ...proof(SHARE_LABELS.poll, apiHash) };
  const heard = { ok: true, chats: ['42'], items: [{ updateId, chatId: '42', text: 'Hola' }] };
  expect(await ana.call('/share/telegram-poll', poll)).toEqual(heard);
  await ana.call('/share/telegram-ack', { updateId, ...proof(SHARE_LABELS.poll, updateId) });
  expect(await ana.call('/share/telegram-poll', poll)).toEqual(heard);
  await ana.call('/share/telegram-ack', { updateId, ...proof(SHARE_LABELS.ack, updateId) });
  expect(await ana.call('/share/telegram-poll', poll)).toEqual({ ...heard, items: [] });

  const piece = { chatId: '42', outId: 'o1', index: 0, text: 'Hecho' };
  for (const _ of [1, 2]) expect(await ana.call('/share/telegram-send', piece)).toEqual({ ok: true });
  expect(phone.received).toEqual(['Hecho']);
});
