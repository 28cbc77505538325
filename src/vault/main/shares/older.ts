// SCRATCH: an installation that follows the older rules to the letter.
import { generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import type { SharePerson } from '../../../../test/share-service.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { SHARE_LABELS } from '../../shares/labels.ts';
import * as env from './envelope.ts';
import { pairTexts, privateKeyFrom } from './key-text.ts';

const PREFIX = '↔ ';
type Item = any;
const scopeOk = env.vaultScopeOk;
/**
 * An installation held in memory, for one person and with the caller's clock. Tests change `vault`
 * directly and call sync() to let the service and the other side know of it. Nothing is written to
 * the disk, so its state lasts as long as the returned object.
 */
export function older(person: SharePerson, now: () => number) {
  const [encPriv, encPub] = pairTexts(generateKeyPairSync('x25519'));
  const [sigPriv, sigPub] = pairTexts(generateKeyPairSync('ed25519'));
  const [sigEcPriv, sigEcPub] = pairTexts(generateKeyPairSync('ec', { namedCurve: 'prime256v1' }));
  const keys = {
    keyId: env.vaultCanonicalKeyId(encPub, sigEcPub),
    encPriv,
    encPub,
    sigPriv,
    sigPub,
    sigEcPriv,
    sigEcPub,
  };
  const vault: Record<string, Record<string, { data: string; updatedAt?: number }>> = {};
  const shares: Record<string, any> = {};
  // Shares that have ended here. importAll passes them over, or an offer still listed would bring
  // them back.
  const ignored: string[] = [];
  const call = (route: any, body: object = {}) => person.call(route, body) as Promise<any>;
  // Signs the same text as vaultKeyPublish does: the label, the id and the digests of both public
  // keys, joined by '|'.
  const publish = () => {
    const digests = [encPub, sigEcPub].map((k) => sha256Hex(Buffer.from(k, 'base64')));
    const keyProof = sign(
      'sha256',
      Buffer.from([SHARE_LABELS.keyProof, keys.keyId, ...digests].join('|')),
      privateKeyFrom(sigEcPriv),
    ).toString('base64');
    return call('/share/key-put', { keyId: keys.keyId, enc: encPub, sigPub: sigEcPub, keyProof });
  };
  // The project in which a received share appears. Label 'acme' and id '12345678' give '↔ acme
  // #123456', so two shares with the same label stay apart.
  const mirrorOf = (r: any) => `${PREFIX}${r.label || 'compartido'} #${String(r.shareId).slice(0, 6)}`;
  // The vault's entries within the scope, as items to send. An entry without a time gets 1, also
  // in the vault itself, so nearly any dated change wins over it. An unusable scope gives no
  // items.
  const itemsFor = (scope: any): Item[] =>
    !scopeOk(scope)
      ? []
      : Object.entries(vault).flatMap(([project, entries]) =>
          project !== scope.project
            ? []
            : Object.entries(entries).flatMap(([name, e]) =>
                scope.kind === 'entry' && name !== scope.name
                  ? []
                  : [
                      {
                        id: env.vItemId(project, name),
                        project,
                        name,
                        data: e.data,
                        updatedAt: (e.updatedAt ??= 1),
                        deleted: false,
                      },
                    ],
              ),
        );
  // An entry scope asks for the right id, name and project together. For a project scope the
  // project is compared only when `strict`: a receiver's working scope names the mirror, while the
  // items bear the owner's project, so a comparison would drop them all.
  const inScope = (scope: any, item: any, strict: boolean) => {
    if (!scopeOk(scope) || !item) return false;
    if (scope.kind === 'entry')
      return (
        item.id === env.vItemId(scope.project, scope.name) && item.name === scope.name && item.project === scope.project
      );
    return strict ? String(item.project) === scope.project : true;
  };
  // Decides between two versions of the same time, so that both sides choose alike whatever order
  // they see them in. '5|1||db' is greater than '5|0|x|db': at equal times a deletion beats a
  // value.
  const text = (i: any) => `${i.updatedAt}|${i.deleted ? 1 : 0}|${i.data}|${i.name}`;
  // One item per id: the later one, and at equal times the one with the greater text. Items
  // without an id are dropped.
  const merge = (local: Item[], remote: Item[]) => {
    const by = new Map<string, Item>();
    for (const i of [...remote, ...local]) {
      if (!i.id) continue;
      const k = by.get(i.id);
      if (
        !k ||
        (i.updatedAt || 0) > (k.updatedAt || 0) ||
        ((i.updatedAt || 0) === (k.updatedAt || 0) && text(i) > text(k))
      )
        by.set(i.id, i);
    }
    return [...by.values()];
  };
  // Finds what was deleted here: an id in `lastIds` that is no longer among the local items. The
  // time of its first absence stays in `deadAt`, so later passes do not make the deletion younger
  // and let it beat a newer value. An entry that is back loses its mark.
  const tombstones = (prev: any, local: Item[]) => {
    const dead = { ...(prev.deadAt || {}) };
    const here = new Set(local.map((i) => i.id));
    for (const id of Object.keys(dead)) if (here.has(id)) delete dead[id];
    const out = [...local];
    for (const l of prev.lastIds || [])
      if (!here.has(l.id)) {
        dead[l.id] ??= now();
        out.push({ ...l, data: '', updatedAt: dead[l.id], deleted: true });
      }
    if (shares[prev.shareId]) shares[prev.shareId].deadAt = dead;
    return out;
  };
  // Writes items into the owner's real project, or into the mirror where no scope is pinned. A
  // local entry that is strictly newer stays, against a value as against a deletion; at equal
  // times the item wins. A project left without entries is removed.
  const apply = (record: any, items: Item[]) => {
    const project = record.owner && record.scope ? record.scope.project : mirrorOf(record);
    const entries = (vault[project] ??= {});
    for (const i of items) {
      if (!i.name) continue;
      const e = entries[i.name];
      if (i.deleted) {
        if (!e || !((e.updatedAt || 0) > i.updatedAt)) delete entries[i.name];
      } else if (!e || !((e.updatedAt || 0) > i.updatedAt))
        entries[i.name] = { data: String(i.data), updatedAt: i.updatedAt || now() };
    }
    if (!Object.keys(entries).length) delete vault[project];
  };
  // Notes the living items as the base from which tombstones() tells a deletion here from an entry
  // that was never here.
  const remember = (id: string, items: Item[]) => {
    if (shares[id])
      shares[id].lastIds = items.filter((i) => !i.deleted).map(({ id, project, name }: any) => ({ id, project, name }));
  };
  const uniq = (list: any[]) => [...new Set(list.filter(Boolean))];

  async function importAll() {
    const offers = [
      ...((await call('/share/vault-inbox')).items || []),
      ...((await call('/share/vault-list')).items || []),
    ];
    // A share can stand in the inbox and in the list, but is fetched once.
    const seen = new Set();
    for (const o of offers) {
      if (!o.shareId || seen.has(o.shareId)) continue;
      seen.add(o.shareId);
      // Known shares are left to live(). An offer that fails one of the checks below leaves no
      // record, so the next sync tries it again.
      if (shares[o.shareId] || ignored.includes(o.shareId)) continue;
      const r = await call('/share/vault-get', { shareId: o.shareId });
      if (!r.ok) continue;
      const dek = env.unwrapDek(r.wraps, keys as any);
      if (!dek) continue;
      const parties = uniq([r.ownerEmail || o.fromEmail, ...r.members]);
      const mine = ((await call('/share/key-get')).keys || []).flatMap(env.vaultSigPubs);
      const all = [r.signerPub, ...mine];
      for (const p of parties)
        all.push(...((await call('/share/key-get', { email: p })).keys || []).flatMap(env.vaultSigPubs));
      const signers = uniq(all);
      const ver = r.ver || 1,
        rev = r.rev || 1;
      if (!env.verifyVault(r.sig, signers, o.shareId, ver, rev, r.blob)) continue;
      const payload: any = env.openPayload(dek, r.blob, o.shareId, ver, rev);
      if (!payload) continue;
      const me = person.email.trim().toLowerCase();
      const own = String(r.ownerUid) === person.uid || me === String(r.ownerEmail).trim().toLowerCase();
      // Whether this account signed the latest revision. If the other side did, the scope inside
      // may name that side's mirror, so an owner's record starts without a scope and live() adopts
      // one later.
      const byMe = env.verifyVault(r.sig, mine, o.shareId, ver, rev, r.blob);
      const record: any = {
        shareId: o.shareId,
        label: r.label || o.label || 'compartido',
        scope: own && !byMe ? null : payload.scope || null,
        owner: own,
        reindex: true,
        withEmail: own
          ? r.members.map((m: string) => m.trim().toLowerCase()).find((m: string) => m !== me) || ''
          : r.ownerEmail,
        dek: dek.toString('base64'),
        ver,
        rev,
        maxRev: rev,
        at: now(),
        signerPubs: signers,
      };
      if (own && byMe && !scopeOk(record.scope)) continue;
      // Another computer of the owner without a pinned scope seals its mirror as the scope. That
      // is not the real project, so it must not be pinned.
      if (own && record.scope?.project === mirrorOf(record)) record.scope = null;
      // Pinned means that the owner's real project takes part. Otherwise the share lives in a
      // mirror.
      const pinned = own && scopeOk(record.scope);
      const working = pinned ? record.scope : record.scope || payload.scope;
      // The base is what the service holds, not what the vault holds. A local entry that the
      // service lacks is thus new and not deleted.
      record.lastIds = payload.items
        .filter((i: any) => !i.deleted && inScope(working, i, pinned))
        .map(({ id, project, name }: any) => ({ id, project, name }));
      // The owner's own entries compete with the received ones. A mirror does not exist yet, so
      // there the merge only removes duplicates and items without an id.
      const first = (pinned ? merge(itemsFor(working), payload.items) : merge(payload.items, [])).filter((i) =>
        inScope(working, i, pinned),
      );
      apply(record, first);
      shares[o.shareId] = record;
    }
  }
  // One pass over one share: fetch it, check and open it, merge it with the vault, and send a new
  // revision if there is something to tell. Each early return before apply() leaves the vault as
  // it was.
  async function live(id: string) {
    let record = shares[id];
    if (record.removing) {
      // Only the mirror goes. An owner's real project has another name and stays.
      delete vault[mirrorOf(record)];
      ignored.push(id);
      delete shares[id];
      return;
    }
    if (record.reindex && (await call('/share/vault-reindex', { shareId: id })).ok) delete record.reindex;
    const r = await call('/share/vault-get', { shareId: id });
    if (!r.ok) {
      // Only an answer that the share is gone marks it, and the removal waits for the next pass.
      // After any other failure, such as 'http_500', everything stays.
      if (/not_found|http_404/.test(r.error)) record.removing = true;
      return;
    }
    // An older revision than one already seen would bring back old values. With `maxRev` 5, a
    // revision 4 changes nothing.
    if ((r.rev || 0) < record.maxRev) return;
    const dek = Buffer.from(record.dek, 'base64');
    const theirs = record.withEmail ? (await call('/share/key-get', { email: record.withEmail })).keys || [] : [];
    const mineKeys = (await call('/share/key-get')).keys || [];
    const signers = uniq([
      r.signerPub,
      ...record.signerPubs,
      ...theirs.flatMap(env.vaultSigPubs),
      ...mineKeys.flatMap(env.vaultSigPubs),
    ]);
    const ver = r.ver || 1,
      rev = r.rev || 1;
    if (!env.verifyVault(r.sig, [...signers, sigPub, sigEcPub], id, ver, rev, r.blob)) return;
    const payload: any = env.openPayload(dek, r.blob, id, ver, rev);
    if (!payload) return;
    let scope = record.owner && scopeOk(record.scope) ? record.scope : null;
    let adopts = false;
    if (record.owner && !scope) {
      const own = mineKeys.length ? mineKeys.flatMap(env.vaultSigPubs) : [sigPub, sigEcPub];
      // An owner without a scope takes it from a revision that his own account signed, provided it
      // is well formed and does not name the mirror.
      if (
        env.verifyVault(r.sig, own, id, ver, rev, r.blob) &&
        scopeOk(payload.scope) &&
        payload.scope.project !== mirrorOf(record)
      ) {
        scope = payload.scope;
        adopts = true;
      }
    }
    const pinned = Boolean(scope);
    const mirror = mirrorOf(record);
    const working = scope || { kind: 'project', project: mirror };
    // Entries made in the mirror get their ids from the project the scope names. A new `mail`
    // under '↔ acme #123456' is thus numbered as `mail` of `acme`, just as the owner would number
    // it, and the two merge as one.
    const rebuild = record.scope?.project || payload.scope?.project || mirror;
    const local = pinned
      ? itemsFor(scope)
      : Object.entries(vault[mirror] || {}).map(([name, e]) => {
          // A name that the payload knows keeps its id and project from there.
          const same = payload.items.find((i: any) => i.name === name);
          return {
            id: same?.id || env.vItemId(rebuild, name),
            project: same?.project || rebuild,
            name,
            data: e.data,
            updatedAt: e.updatedAt || 1,
            deleted: false,
          };
        });
    // On the pass that adopts a scope, `lastIds` still describes the mirror. Compared with the
    // real project, entries missing there would be taken for deleted and removed on both sides.
    const merged = merge(adopts ? local : tombstones(record, local), payload.items).filter((i) =>
      inScope(working, i, pinned),
    );
    record = shares[id];
    if (adopts) record.scope = scope;
    apply(record, merged);
    Object.assign(record, {
      rev,
      maxRev: Math.max(record.maxRev || 0, rev),
      signerPubs: signers,
      scope: pinned ? scope : record.owner ? record.scope : record.scope || payload.scope,
    });
    const present = new Set(r.wraps.map((w: any) => w.keyId));
    const added: any[] = [];
    // Wraps the data key for installations that have joined since, of both accounts, and for this
    // one. `present` grows along the way, so a key listed twice is wrapped once.
    for (const k of [...mineKeys, ...theirs, { keyId: keys.keyId, enc: encPub }])
      if (!present.has(k.keyId)) {
        present.add(k.keyId);
        added.push(env.wrapDek(dek, k.enc, k.keyId));
      }
    // Both lists are sorted before they are compared, so another order of the same items is no
    // change.
    const key = (i: any) => JSON.stringify([i.id, i.updatedAt, i.data, Boolean(i.deleted)]);
    const same = JSON.stringify(merged.map(key).sort()) === JSON.stringify(payload.items.map(key).sort());
    // Without this stop two installations would answer each other's revisions with new ones for
    // ever. The base is noted all the same, as the items agree with the service's.
    if (same && !added.length) return remember(id, merged);
    const blob = env.sealPayload(dek, { shareId: id, scope: working, items: merged } as any, id, ver, rev + 1);
    const sig = env.signVault(keys as any, id, ver, rev + 1, blob);
    const wraps = added.length ? env.vaultBoundWraps([...r.wraps, ...added], keys.keyId) : undefined;
    const put = await call('/share/vault-put', { shareId: id, blob, sig, baseRev: rev, ver, ...(wraps && { wraps }) });
    // Counts the tries, also those the service turns down.
    api.puts++;
    // The base stays as it was, so a deletion that did not get through is found again in the next
    // pass.
    if (!put.ok) return;
    Object.assign(shares[id], { rev: put.rev, maxRev: Math.max(record.maxRev, put.rev) });
    remember(id, merged);
  }
  const api = {
    vault,
    shares,
    puts: 0,
    publish,
    async sync() {
      await publish();
      // The marks are set before live() runs, so shares that the service reports as gone are
      // removed in this same sync.
      for (const i of (await call('/share/vault-gone')).items) if (shares[i.shareId]) shares[i.shareId].removing = true;
      await importAll();
      // live() may delete the share it works on. Object.keys has made its list before, so the loop
      // is not disturbed.
      for (const id of Object.keys(shares)) await live(id);
    },
    async share(email: string, scope: any) {
      await publish();
      const dek = randomBytes(32);
      const label = scope.kind === 'entry' ? `${scope.project} / ${scope.name}` : scope.project;
      // The keys of both accounts, so that each listed installation on either side gets its own
      // wrap of the data key.
      const listed = [
        ...((await call('/share/key-get')).keys || []),
        ...((await call('/share/key-get', { email })).keys || []),
      ];
      const wraps = env.vaultBoundWraps(
        listed.map((k: any) => env.wrapDek(dek, k.enc, k.keyId)),
        keys.keyId,
      );
      const items = itemsFor(scope);
      // Seal and signature are bound to the share's id, which is not known before the service has
      // made the share. The first revision therefore goes out under 'new'.
      let blob = env.sealPayload(dek, { shareId: 'new', scope, items }, 'new', 1, 1);
      const made = await call('/share/vault-create', {
        email,
        label,
        blob,
        wraps,
        ownerKeyId: keys.keyId,
        createId: randomBytes(16).toString('hex'),
        sig: env.signVault(keys as any, 'new', 1, 1, blob),
      });
      const id = made.shareId;
      // The same items again, now bound to the real id and to revision 2. That is why the record
      // below starts at 2.
      blob = env.sealPayload(dek, { shareId: id, scope, items }, id, 1, 2);
      await call('/share/vault-put', {
        shareId: id,
        blob,
        sig: env.signVault(keys as any, id, 1, 2, blob),
        baseRev: 1,
        ver: 1,
      });
      shares[id] = {
        shareId: id,
        label,
        scope,
        owner: true,
        withEmail: made.to,
        dek: dek.toString('base64'),
        ver: 1,
        rev: 2,
        maxRev: 2,
        at: now(),
        signerPubs: [],
        reindex: true,
        lastIds: items.map(({ id, project, name }) => ({ id, project, name })),
      };
      return made;
    },
  };
  return api;
}
