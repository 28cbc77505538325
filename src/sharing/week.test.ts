// A week between three people who share chats and credentials. Each word and each value is written once, so wherever it
// turns up, its way there was allowed or was not.
import { expect, test } from 'vitest';
import { randomFrom } from '../../test/random.ts';
import { type ShareFault, type SharePerson, startShareService } from '../../test/share-service.ts';
import { openSharer, type Sharer } from '../../test/shared-chats.ts';
import { type Computer, computer } from '../../test/vault-shares.ts';
import type { Answer } from '../base/answer.ts';
import { HOUR, MINUTE } from '../base/durations.ts';
import type { VaultShareCreated, VaultShareScope } from '../vault/channels.ts';
import { DEFAULT_PROJECT } from '../vault/document.ts';
import type { Along } from './records.ts';

const PEOPLE = ['ana@example.org', 'bea@example.org', 'carla@example.org'];
const HOURS = 7 * 24;
const FAULTS: ShareFault[] = ['silent', 'lost', 'cut', { status: 502 }];

/** Who may hold each secret, of those that were written. */
function openLedger() {
  // Names are only ever added here. Whoever was once allowed a secret may keep it, even after a
  // share ends or the text is replaced.
  const readers = new Map<string, Set<string>>();
  return {
    write(writer: string): string {
      // The count of secrets so far is the number, so none comes twice. The sign on both sides
      // keeps ¤1¤ from being found in ¤12¤.
      const secret = `¤${readers.size}¤`;
      readers.set(secret, new Set([writer]));
      return secret;
    },
    allow(secrets: Iterable<string>, people: Iterable<string>): void {
      for (const secret of secrets) for (const person of people) readers.get(secret)?.add(person);
    },
    /** What somebody holds against its owner's will. */
    strays: (holder: string, text: string) =>
      secretsIn(text)
        .filter((secret) => !readers.get(secret)?.has(holder))
        .map((secret) => `${holder} ${secret}`),
    /** What has left its owner's computer, and was for nobody else. */
    leaks: (text: string) => secretsIn(text).filter((secret) => (readers.get(secret)?.size ?? 0) < 2),
  };
}

/**
 * `match` gives null for a text without secrets, and a set made from null is empty.
 */
const secretsIn = (text: string): string[] => [...new Set(text.match(/¤\d+¤/g))];

/** What the service may have of a chat, and for whom. */
interface OpenShare {
  /**
   * The sets below keep what was sent before, because somebody who is invited later gets that,
   * too.
   */
  members: Set<string>;
  chat: Set<string>;
  prompt: Set<string>;
  rules: Set<string>;
}

async function chatWeek(seed: number) {
  const { below, pick } = randomFrom(seed);
  const service = await startShareService();
  const ledger = openLedger();
  const shares = new Map<string, OpenShare>();
  const log: string[] = [];
  /** What each has written, by chat, and not deleted. */
  const written = new Map(PEOPLE.map((email) => [email, new Map<string, string[]>()]));
  const own = new Map(PEOPLE.map((email) => [email, { prompt: ledger.write(email), rules: [ledger.write(email)] }]));
  // Opens a person's sharer, anew or on the disk of one that died. Both get the same object from
  // `own`, so the prompt and rules do not start over.
  const open = (person: SharePerson, disk?: Sharer['disk']) => {
    const sharer = openSharer(person, disk);
    sharer.own = own.get(person.email) ?? sharer.own;
    return sharer;
  };
  const sharers = PEOPLE.map((email) => open(service.join(email)));

  // The id comes from this person's own book, so an owner and a member reach the same entry, each
  // by his own chat id.
  const shareOf = (one: Sharer, convId: string) => shares.get(one.book.of(convId)?.shareId ?? '');
  /** Mostly, something happens in a chat that is shared. */
  function chatsOf(one: Sharer): string[] {
    const all = [...one.chats.keys()];
    const shared = all.filter((convId) => one.book.of(convId));
    return shared.length > 0 && below(3) > 0 ? shared : all;
  }
  const someAlong = (): Along => ({ prompt: below(2) === 0, rules: below(2) === 0 });

  // Notes that a text goes to the service as part of a share, and allows its secrets to those who
  // are members now. Without a share nobody is added, and the secrets stay with their writer.
  function send(share: OpenShare | undefined, part: 'chat' | keyof Along, text: string | null = ''): void {
    const secrets = secretsIn(text ?? '');
    for (const secret of secrets) share?.[part].add(secret);
    ledger.allow(secrets, share?.members ?? []);
  }

  function sendAlong(one: Sharer, share: OpenShare | undefined, { prompt, rules }: Along): void {
    if (prompt) send(share, 'prompt', one.own.prompt);
    if (rules) send(share, 'rules', one.own.rules.join(' '));
  }

  function write(one: Sharer, convId: string): void {
    const { email } = one.person;
    // Two secrets per message, on a line each. The word may go to the members unless the message
    // is private; the one after "~/" is never passed to `send`, so it must not leave this computer
    // in either case.
    const [word, hidden] = [ledger.write(email), ledger.write(email)];
    const isPrivate = below(4) === 0;
    one.write(convId, `Hola ${word}\n~/${hidden}`, isPrivate ? { _hidden: true } : {});
    if (!isPrivate) send(shareOf(one, convId), 'chat', word);
    const chats = written.get(email);
    // Both are demanded of the writer's disk by `check` until he deletes the chat, whether they
    // were sent or not.
    chats?.set(convId, [...(chats.get(convId) ?? []), word, hidden]);
  }

  const steps = {
    write,
    async share(one: Sharer, convId: string) {
      if (one.book.of(convId) || one.chats.get(convId)?.sharedClone) return;
      const [to, along] = [pick(PEOPLE.filter((email) => email !== one.person.email)), someAlong()];
      const { messages = [], title = '' } = one.chats.get(convId) ?? {};
      // Only the first line of a message that is not hidden may go out: "Hola ¤8¤\n~/¤9¤" allows
      // ¤8¤ and leaves ¤9¤ to its writer.
      const visible = messages.flatMap(({ _hidden, content }) => (_hidden ? [] : (content.split('\n')[0] ?? '')));
      const members = new Set([one.person.email, to]);
      const share = { members, chat: new Set<string>(), prompt: new Set<string>(), rules: new Set<string>() };
      // The ledger is filled before the call, from the chat as it stands then. The entry in
      // `shares` has to wait, since the share gets its id in the call.
      send(share, 'chat', [title, ...visible].join(' '));
      sendAlong(one, share, along);
      await one.share(convId, to, along);
      shares.set(one.book.of(convId)?.shareId ?? '', share);
    },
    async invite(one: Sharer, convId: string) {
      const share = shareOf(one, convId);
      const email = pick(PEOPLE.filter((other) => !share?.members.has(other)));
      const { ok } = await one.person.call('/share/add', { shareId: one.book.of(convId)?.shareId, email });
      if (!share || !ok) return;
      // The newcomer may read all that the share holds so far, not just what follows. After a
      // refusal or a failed answer nothing is allowed.
      share.members.add(email);
      ledger.allow([...share.chat, ...share.prompt, ...share.rules], [email]);
    },
    async choose(one: Sharer, convId: string) {
      const [share, along] = [shareOf(one, convId), someAlong()];
      if (!share || !one.book.of(convId)?.owner) return;
      // Allowed before the call, whatever becomes of it. The parts are cleared only if `choose`
      // answers nothing; otherwise the ledger goes on passing them to later members.
      sendAlong(one, share, along);
      if (await one.choose(convId, along)) return;
      // Whoever comes later gets no more of it.
      for (const part of ['prompt', 'rules'] as const) if (!along[part]) share[part].clear();
    },
    instruct(one: Sharer) {
      const { email } = one.person;
      // Replaces either the prompt or all the rules. The new text is then allowed in the shares
      // that this person owns, by what the book says goes along with each; the former text stays
      // allowed to those who had it.
      Object.assign(one.own, below(2) ? { prompt: ledger.write(email) } : { rules: [ledger.write(email)] });
      for (const [convId, { owner, goesAlong }] of one.book.all()) {
        if (owner && goesAlong) sendAlong(one, shareOf(one, convId), goesAlong);
      }
    },
    /** Deletes a chat, for the others, too, if it is this one's to withdraw. */
    async remove(one: Sharer, convId: string) {
      // Shares are to last, so that there is something to add people to and to take out.
      if (below(4)) return;
      // Read before the chat is deleted, as the share's id is needed to revoke it.
      const record = one.book.of(convId);
      if (record?.owner && below(2)) {
        await one.person.call('/share/revoke', { shareId: record.shareId });
        shares.delete(record.shareId);
      }
      // From here on `check` no longer asks for the words of this chat on the person's disk.
      written.get(one.person.email)?.delete(convId);
      one.delete(convId);
    },
    rename(one: Sharer, convId: string) {
      // Not entered in `written`, so a title may be lost to the next rename without failing the
      // check.
      const word = ledger.write(one.person.email);
      one.rename(convId, `Obra ${word}`);
      send(shareOf(one, convId), 'chat', word);
    },
    // Switches between busy and idle: `delete` is true if the chat was busy, and otherwise the
    // chat is added.
    work: (one: Sharer, convId: string) => void (one.busy.delete(convId) || one.busy.add(convId)),
  };
  const names = Object.keys(steps) as (keyof typeof steps)[];

  function check(): void {
    for (const { person, disk } of sharers) {
      // Looks at the disk, not at the running page, so what counts is what would survive a crash.
      // The stored shares are included because they hold the prompts and rules of others.
      const held = JSON.stringify([[...disk.chats], disk.storage.getItem('zuvShares')]);
      expect(ledger.strays(person.email, held)).toEqual([]);
      // The other direction: whatever this person wrote and did not delete must still be there,
      // whatever the others did.
      const [kept, mine] = [secretsIn(held), [...(written.get(person.email)?.values() ?? [])].flat()];
      expect(mine.filter((secret) => !kept.includes(secret))).toEqual([]);
    }
  }

  return {
    log,
    async hour(): Promise<void> {
      const at = below(sharers.length);
      const one = sharers[at] as Sharer;
      await one.clock.advance(HOUR);
      // With fewer than two chats the step is a new chat, so `pick` below has something to choose
      // from. The id joins the person's index and the length of the log, which grows by one each
      // hour: person 0 at length 17 writes "c017".
      const isNew = one.chats.size < 2 || below(12) === 0;
      const [name, convId] = isNew ? (['write', `c${at}${log.length}`] as const) : [pick(names), pick(chatsOf(one))];
      log.push(`${at} ${name} ${convId}`);
      // A share is made without faults, because the test can enter it only under the id that the
      // book then holds. Other steps may meet one to six failing requests, and those not used up
      // hit the passes below.
      const mayFail = name !== 'share' && below(3) === 0;
      const endFault = mayFail ? service.fail(pick(FAULTS), { times: 1 + below(6) }) : () => {};
      await steps[name](one, convId);
      for (const [index, other] of sharers.entries()) {
        // Up to four writes before the disk is full, for some of the sharers. The limit is lifted
        // after the pass, before a sharer that died is opened again on the same disk.
        if (below(3) === 0) other.disk.writesLeft = below(5);
        if (below(3)) await other.pass();
        other.disk.writesLeft = Number.POSITIVE_INFINITY;
        if (other.isDead()) sharers[index] = open(other.person, other.disk);
      }
      endFault();
      check();
    },
    // Searches the text of all requests of the week. Hidden lines and private messages have just
    // their writer in the ledger, so finding one here fails the test.
    end: () => expect(ledger.leaks(service.requests.map(({ text }) => text).join('\n'))).toEqual([]),
  };
}

test.each([1, 4, 23])(
  'nobody reads a word that was not sent to him, and none is lost by another one’s hand (%i)',
  async (seed) => {
    const { log, hour, end } = await chatWeek(seed);
    try {
      for (let at = 0; at < HOURS; at++) await hour();
      end();
    } catch (failure) {
      // The last steps say what led to the failure, and the failed expectation is kept as the
      // cause.
      throw new Error(log.slice(-20).join('\n'), { cause: failure });
    }
  },
);

/** Credentials that one person has shared with another, by all the values that came into it. */
interface OpenVaultShare {
  owner: string;
  to: string;
  scope: VaultShareScope;
  values: Set<string>;
}

const NAMES = ['correo', 'wifi', 'base', 'tienda', 'banco', 'web'];
const TEAM = 'obra';

async function credentialWeek(seed: number) {
  const { below, pick } = randomFrom(seed);
  const service = await startShareService();
  const ledger = openLedger();
  const shares = new Map<string, OpenVaultShare>();
  const log: string[] = [];
  let time = Date.UTC(2026, 5, 1);
  // All three computers read the same variable, so raising `time` moves their clocks together.
  const computers = new Map(PEOPLE.map((email) => [email, computer(service.join(email), () => time)]));
  /** What each has stored, and not replaced or deleted himself. */
  const stored = new Map(PEOPLE.map((email) => [email, new Set<string>()]));
  /** What each has deleted, by place. */
  const deleted = new Map<string, string>();
  /** What was stored in the place of a value. */
  const next = new Map<string, string[]>();
  let endFault = () => {};

  // Allows a value to both sides of a share, along with what replaced it since. If ¤1¤ became ¤2¤
  // and that became ¤3¤, entering ¤1¤ allows all three. A value that is already in ends the walk.
  function enter(share: OpenVaultShare, value: string): void {
    if (share.values.has(value)) return;
    share.values.add(value);
    ledger.allow([value], [share.owner, share.to]);
    // Others may have replaced it there, and that is still on its way.
    for (const later of next.get(value) ?? []) enter(share, later);
  }

  /** A place where the person may store something, and the share that it mirrors. */
  async function placeAt({ at }: Computer): Promise<{ project: string; mirrored?: OpenVaultShare }> {
    // Entries without an owner's mark are mirrors of what others share with this person. His own
    // two projects have no share, so `mirrored` is undefined for them.
    const received = (await at.shares()).filter(({ owner }) => !owner);
    const { project, shareId } = pick([
      ...received,
      { project: TEAM, shareId: '' },
      { project: DEFAULT_PROJECT, shareId: '' },
    ]);
    return { project, mirrored: shares.get(shareId) };
  }

  /** What was deleted in a mirror, and its owner still has: he will see it replaced by what is stored there now. */
  function deletedUnseen(email: string, project: string, name: string, { owner, scope }: OpenVaultShare) {
    // The place remembers only the value deleted last. It counts as unseen while the owner's
    // computer still holds it in the project that the share covers.
    const value = deleted.get([email, project, name].join()) ?? '';
    const there = computers.get(owner)?.at.values()[scope.project] ?? {};
    return Object.values(there).includes(value) ? value : undefined;
  }

  async function store(email: string, one: Computer): Promise<void> {
    const [{ project, mirrored }, name] = [await placeAt(one), pick(NAMES)];
    const before = one.at.values()[project]?.[name];
    const former = before ?? (mirrored && deletedUnseen(email, project, name, mirrored));
    // Somebody may store again what is there.
    const value = before && below(5) === 0 ? before : ledger.write(email);
    // The place where the value really belongs: what Bea stores in her mirror of Ana's project
    // counts as stored in Ana's project, and so reaches Ana's other shares of it.
    const home = mirrored ? { owner: mirrored.owner, project: mirrored.scope.project } : { owner: email, project };
    if (mirrored) enter(mirrored, value);
    for (const share of shares.values()) {
      const { scope, owner, values } = share;
      const isThere = owner === home.owner && scope.project === home.project;
      // With "wifi" stored in the team project, a share of the project or of its "wifi" gets the
      // value, and one of its "correo" does not. In the default project the place does not count:
      // a share gets the value only if it had the one that is replaced.
      const isCovered = scope.project !== DEFAULT_PROJECT && (scope.kind === 'project' || scope.name === name);
      if (isThere && (isCovered || (former && values.has(former)))) enter(share, value);
    }
    if (before && before !== value) next.set(before, [...(next.get(before) ?? []), value]);
    const { ok } = (await one.at.set(name, value, project)) as Answer;
    log.push(`${email} ${project}/${name}: ${before} → ${value} ${ok}`);
    // Taken out of this person's set only. If the former value was somebody else's, it stays in
    // that person's set, and `check` still demands it there. After a failed call neither the old
    // value nor the new one is demanded of this person.
    if (before && before !== value) stored.get(email)?.delete(before);
    if (ok && before !== value) stored.get(email)?.add(value);
  }

  async function remove(email: string, one: Computer): Promise<void> {
    const { project } = await placeAt(one);
    // An empty project gives no entry to pick, and the step ends without a deletion.
    const [name, value] = pick(Object.entries(one.at.values()[project] ?? {})) ?? [];
    if (!name || !value) return;
    stored.get(email)?.delete(value);
    // Noted before the call, so that `store` can tell which value a later one in this place stands
    // in for.
    deleted.set([email, project, name].join(), value);
    await one.at.remove(name, project);
    log.push(`${email} deletes ${project}/${name}: ${value}`);
  }

  async function share(email: string, one: Computer): Promise<void> {
    const to = pick(PEOPLE.filter((other) => other !== email));
    const project = pick([TEAM, DEFAULT_PROJECT]);
    const scope: VaultShareScope = below(2)
      ? { kind: 'project', project }
      : { kind: 'entry', project, name: pick(NAMES) };
    // Read before the call, as these are the values that it may send.
    const entries = Object.entries(one.at.values()[project] ?? {});
    const answer = (await one.at.share(to, scope)) as Answer<VaultShareCreated>;
    log.push(`${email} shares ${JSON.stringify(scope)} with ${to}: ${JSON.stringify(answer)}`);
    const made = { owner: email, to, scope, values: new Set<string>() };
    // A share that is already known under the answered id is extended, not replaced. After a
    // failure the values are still allowed to the other person, but the share is not entered, so
    // later values do not follow.
    const open = (answer.ok && shares.get(answer.shareId)) || made;
    for (const [name, value] of entries) if (scope.kind === 'project' || scope.name === name) enter(open, value);
    if (answer.ok) shares.set(answer.shareId, open);
  }

  async function unshare(email: string, one: Computer): Promise<void> {
    const { shareId } = pick(await one.at.shares()) ?? {};
    if (!shareId) return;
    const { ok } = (await one.at.unshare(shareId)) as Answer;
    log.push(`${email} ends ${shareId.slice(0, 6)} ${ok}`);
    // Only a confirmed end closes the share. Until then, new values in its scope go on being
    // allowed.
    if (ok) shares.delete(shareId);
  }

  function check(): void {
    for (const [email, { at }] of computers) {
      // Covers all projects of the computer, with the mirrors of what others share.
      const held = JSON.stringify(at.values());
      expect(ledger.strays(email, held)).toEqual([]);
      const kept = secretsIn(held);
      expect([...(stored.get(email) ?? [])].filter((value) => !kept.includes(value))).toEqual([]);
    }
  }

  for (const { at } of computers.values()) await at.sync();
  return {
    log,
    async hour(): Promise<void> {
      time += HOUR;
      if (below(4) === 0) endFault = service.fail(pick(FAULTS), { times: 1 + below(4) });
      const [email, one] = pick([...computers]);
      // `store` stands there three times among six, so about half of the hours store a value and
      // there is enough to share, replace and delete.
      await pick([store, store, store, remove, share, unshare])(email, one);
      for (const [name, other] of computers) {
        time += MINUTE;
        if (below(4) === 0) other.kill(below(25));
        // About a third of the syncs are skipped, so changes from several hours can meet. The
        // fault ends only after this round, so syncs can run into it, too.
        if (below(3)) {
          await other.at.sync();
          log.push(`${name} syncs`);
        }
        other.spare();
      }
      endFault();
      check();
    },
  };
}

test.each([1, 2, 12])('no value gets to anybody else, and none is lost by another one’s hand (%i)', async (seed) => {
  const { log, hour } = await credentialWeek(seed);
  try {
    // 168 rounds, each with a check, so a failure shows up in the hour that caused it, and the
    // last 40 log lines tell how it came about.
    for (let at = 0; at < HOURS; at++) await hour();
  } catch (failure) {
    throw new Error(log.slice(-40).join('\n'), { cause: failure });
  }
});
