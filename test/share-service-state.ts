// What the service for sharing knows, and what it answers to each route. Plain data, so that a test can copy it.
import { createPublicKey, verify } from 'node:crypto';
import { attempt } from '../src/base/answer.ts';
import { type Fields, numberOf, recordsOf, textOf } from '../src/base/json.ts';
import { sha256Hex } from '../src/base/main/hash.ts';
import { MiB } from '../src/base/sizes.ts';
import { SHARE_LABELS } from '../src/vault/shares/labels.ts';
import type { VaultKeyWrap } from '../src/vault/shares/records.ts';

/** Somebody with an account. */
export interface Member {
  /** The address as he wrote it when he joined. */
  email: string;
  uid: number;
  key: string;
}

interface SharedChatState {
  owner: string;
  members: string[];
  /** Who has not acknowledged it. */
  inbox: string[];
  title: unknown;
  messages: unknown;
  ctx: unknown;
  rev: number;
}

interface VaultShareState {
  owner: string;
  members: string[];
  /** Whose list has it, and whose inbox. */
  listed: string[];
  offered: string[];
  label: unknown;
  blob: string;
  sig: string;
  signerPub: string;
  wraps: VaultKeyWrap[];
  ver: number;
  rev: number;
}

interface Key {
  keyId: string;
  enc: string;
  sigPub: string;
}

/** People stand in it by their address in lower case. */
export interface ShareState {
  chats: Map<string, SharedChatState>;
  gifts: Map<string, { to: string; fromEmail: string; name: unknown; files: unknown }>;
  keys: Map<string, Map<string, Key>>;
  vaults: Map<string, VaultShareState>;
  /** The vault shares of each person that are over. */
  gone: Map<string, string[]>;
  /** What was answered to each `opId` and `createId`. */
  made: Map<string, Fields>;
  telegram: {
    /** The hash of the link key that was pasted in each chat, by the chat's id. */
    links: Map<string, string>;
    /** Who polled last with a hash. */
    pollers: Map<string, string>;
    /** Messages that nobody has acknowledged yet, oldest first. */
    waiting: { updateId: number; chatId: string; text: string; apiHash: string }[];
    /** What arrived on the phones, by out id and index, and pieces that were given up. */
    delivered: Map<string, { chatId: string; text: string }>;
    discarded: Set<string>;
  };
}

export const emptyState = (): ShareState => ({
  chats: new Map(),
  gifts: new Map(),
  keys: new Map(),
  vaults: new Map(),
  gone: new Map(),
  made: new Map(),
  telegram: { links: new Map(), pollers: new Map(), waiting: [], delivered: new Map(), discarded: new Set() },
});

export const idOf = (email: unknown) => textOf(email).trim().toLowerCase();

const refused = (error: string, more?: Fields): Fields => ({ ok: false, error, ...more });
const notFound = () => refused('not_found');
const without = (list: string[], entry: string) => list.filter((other) => other !== entry);
const including = (list: string[], entry: string) => [...without(list, entry), entry];

function signs(sigPub: string, message: string, signature: unknown): boolean {
  const check = () => {
    const key = createPublicKey({ key: Buffer.from(sigPub, 'base64'), format: 'der', type: 'spki' });
    return verify('sha256', Buffer.from(message), key, Buffer.from(textOf(signature), 'base64'));
  };
  return attempt(check) ?? false;
}

/** The digest of the keys' DER bytes, with a zero byte between them. */
const digestOf = (...keys: string[]) =>
  sha256Hex(Buffer.concat(keys.flatMap((key) => [Buffer.alloc(1), Buffer.from(key, 'base64')]).slice(1)));

/** The service trims a long list from the front. */
const MAX_WRAPS = 32;
const MAX_BLOB = 2 * MiB;

/** Ids go on when the state goes back. */
let lastId = 0;
const newId = () => sha256Hex(`share ${++lastId}`).slice(0, 24);

/** Everything that `me` can ask, on the service's state of this moment. */
export function routesFor(state: ShareState, me: Member, people: ReadonlyMap<string, Member>) {
  const my = idOf(me.email);
  const addressOf = (id: string) => people.get(id)?.email ?? id;
  const chatOf = (body: Fields) => {
    const chat = state.chats.get(textOf(body.shareId));
    return chat?.members.includes(my) ? chat : undefined;
  };
  const vaultOf = (body: Fields) => {
    const vault = state.vaults.get(textOf(body.shareId));
    return vault?.members.includes(my) ? vault : undefined;
  };

  /** Acts for somebody else with an account. */
  function forOther(body: Fields, act: (id: string, to: string) => Fields): Fields {
    const other = people.get(idOf(body.email));
    if (!other) return refused('no_such_user');
    return other === me ? refused('self_share') : act(idOf(other.email), other.email);
  }

  /** A repetition gets the first answer. */
  function once(operation: unknown, act: () => Fields): Fields {
    if (!/^[0-9a-f]{32}$/.test(textOf(operation))) return refused('bad_request');
    const id = `${my} ${operation}`;
    const answer = state.made.get(id) ?? act();
    if (answer.ok !== false) state.made.set(id, answer);
    return answer;
  }

  /** The key of mine that signed this, of those that I have published. */
  const signerOf = (message: string, signature: unknown) =>
    [...(state.keys.get(my)?.values() ?? [])].find(({ sigPub }) => signs(sigPub, message, signature))?.sigPub;
  const revision = (shareId: string, ver: number, rev: number, blob: string) =>
    `${shareId}|${ver}|${rev}|${sha256Hex(blob)}`;

  function proves(body: Fields, purpose: string, subject: unknown): boolean {
    const key = state.keys.get(my)?.get(textOf(body.deviceId));
    const message = [SHARE_LABELS.deviceProof, purpose, key?.keyId, subject].join('|');
    return key !== undefined && signs(key.sigPub, message, body.deviceSig);
  }

  function endVault(shareId: string, { members }: VaultShareState): Fields {
    for (const member of members) state.gone.set(member, including(state.gone.get(member) ?? [], shareId));
    state.vaults.delete(shareId);
    return {};
  }

  const vaultItems = (has: (vault: VaultShareState) => boolean) => ({
    items: [...state.vaults]
      .filter(([, vault]) => has(vault))
      .map(([shareId, { owner, label }]) => ({ shareId, fromEmail: addressOf(owner), label })),
  });

  return {
    '/share/create': (body) =>
      forOther(body, (id, to) =>
        once(body.opId, () => {
          const { title, messages, ctx } = body;
          const shareId = newId();
          state.chats.set(shareId, { owner: my, members: [my, id], inbox: [id], title, messages, ctx, rev: 1 });
          return { shareId, to };
        }),
      ),
    '/share/put': (body) => {
      const chat = chatOf(body);
      if (!chat) return notFound();
      if (body.baseRev !== chat.rev) return refused('stale', { rev: chat.rev });
      chat.title = body.title;
      chat.messages = body.messages;
      if (chat.owner === my && 'ctx' in body) chat.ctx = body.ctx;
      return { rev: ++chat.rev };
    },
    '/share/get': (body) => {
      const chat = chatOf(body);
      if (!chat) return notFound();
      const { title, messages, members, rev, ctx } = chat;
      return { title, messages, members: members.map(addressOf), rev, ctx };
    },
    '/share/inbox': () => ({
      items: [...state.chats].filter(([, chat]) => chat.inbox.includes(my)).map(([shareId]) => ({ shareId })),
    }),
    '/share/ack': (body) => {
      const chat = chatOf(body);
      if (!chat) return notFound();
      chat.inbox = without(chat.inbox, my);
      return {};
    },
    '/share/add': (body) => {
      const chat = chatOf(body);
      if (!chat) return notFound();
      return forOther(body, (id, to) => {
        if (!chat.members.includes(id)) {
          chat.members.push(id);
          chat.inbox.push(id);
        }
        return { shareId: body.shareId, to };
      });
    },
    '/share/revoke': (body) => {
      if (chatOf(body)?.owner !== my) return notFound();
      state.chats.delete(textOf(body.shareId));
      return {};
    },

    '/share/skill-send': (body) =>
      forOther(body, (id, to) =>
        once(body.opId, () => {
          state.gifts.set(newId(), { to: id, fromEmail: me.email, name: body.name, files: body.files });
          return { to };
        }),
      ),
    '/share/skill-inbox': () => ({
      items: [...state.gifts].filter(([, gift]) => gift.to === my).map(([id, { to: _, ...gift }]) => ({ id, ...gift })),
    }),
    '/share/skill-ack': (body) => {
      const id = textOf(body.id);
      if (state.gifts.get(id)?.to !== my) return notFound();
      state.gifts.delete(id);
      return {};
    },

    '/share/key-put': ({ keyId, enc, sigPub, keyProof }) => {
      const key = { keyId: textOf(keyId), enc: textOf(enc), sigPub: textOf(sigPub) };
      const message = [SHARE_LABELS.keyProof, key.keyId, digestOf(key.enc), digestOf(key.sigPub)].join('|');
      const isSound = key.keyId === digestOf(key.enc, key.sigPub).slice(0, 32) && signs(key.sigPub, message, keyProof);
      if (!isSound) return refused('bad_key_proof');
      state.keys.set(my, (state.keys.get(my) ?? new Map()).set(key.keyId, key));
      return {};
    },
    '/share/key-get': (body) => {
      if ('email' in body && !idOf(body.email)) return refused('bad_request');
      const whose = 'email' in body ? idOf(body.email) : my;
      if (!people.has(whose)) return refused('no_such_user');
      return { keys: [...(state.keys.get(whose)?.values() ?? [])].map((key) => ({ ...key, sigPubs: [key.sigPub] })) };
    },

    '/share/vault-create': (body) =>
      forOther(body, (id, to) =>
        once(body.createId, () => {
          const { label } = body;
          const blob = textOf(body.blob);
          if (blob.length > MAX_BLOB) return refused('too_large');
          if (!state.keys.get(my)?.has(textOf(body.ownerKeyId))) return refused('no_keys');
          const signerPub = signerOf(revision('new', 1, 1, blob), body.sig);
          if (!signerPub) return refused('bad_signature');
          const shareId = newId();
          const wraps = wrapsOf(body);
          const parties = { owner: my, members: [my, id], listed: [my, id], offered: [id] };
          state.vaults.set(shareId, {
            ...parties,
            label,
            blob,
            sig: textOf(body.sig),
            signerPub,
            wraps,
            ver: 1,
            rev: 1,
          });
          return { shareId, to, ownerIndexed: true, peerIndexed: true, peerInbox: true };
        }),
      ),
    '/share/vault-put': (body) => {
      const vault = vaultOf(body);
      if (!vault) return notFound();
      if (body.baseRev !== vault.rev) return refused('stale', { rev: vault.rev });
      const blob = textOf(body.blob);
      if (blob.length > MAX_BLOB) return refused('too_large');
      const ver = numberOf(body.ver);
      const signerPub = signerOf(revision(textOf(body.shareId), ver, vault.rev + 1, blob), body.sig);
      if (!signerPub) return refused('bad_signature');
      const wraps = body.wraps ? wrapsOf(body) : vault.wraps;
      Object.assign(vault, { blob, sig: body.sig, signerPub, wraps, ver, rev: vault.rev + 1 });
      return { rev: vault.rev };
    },
    '/share/vault-get': (body) => {
      if (/[A-Z]/.test(textOf(body.shareId))) return refused('bad_request');
      const vault = vaultOf(body);
      if (!vault) return notFound();
      const { owner, members, listed: _, offered: __, ...revision } = vault;
      const account = people.get(owner);
      return { ...revision, ownerEmail: account?.email, ownerUid: account?.uid, members: members.map(addressOf) };
    },
    '/share/vault-list': () => vaultItems(({ listed }) => listed.includes(my)),
    '/share/vault-inbox': () => vaultItems(({ offered }) => offered.includes(my)),
    '/share/vault-gone': () => ({ items: (state.gone.get(my) ?? []).map((shareId) => ({ shareId })) }),
    '/share/vault-leave': (body) => {
      const vault = vaultOf(body);
      return vault && vault.owner !== my ? endVault(textOf(body.shareId), vault) : notFound();
    },
    '/share/vault-revoke': (body) => {
      const vault = vaultOf(body);
      return vault?.owner === my ? endVault(textOf(body.shareId), vault) : notFound();
    },
    '/share/vault-reindex': (body) => {
      const vault = vaultOf(body);
      if (!vault) return notFound();
      vault.listed = [...vault.members];
      vault.offered = without(vault.members, vault.owner);
      return {};
    },

    '/share/telegram-poll': (body) => {
      const apiHash = textOf(body.apiHash);
      if (!proves(body, SHARE_LABELS.poll, apiHash)) return refused('bad_device_proof');
      const { links, pollers, waiting } = state.telegram;
      pollers.set(apiHash, my);
      return {
        chats: [...links].filter(([, hash]) => hash === apiHash).map(([chatId]) => chatId),
        items: waiting.filter((message) => message.apiHash === apiHash).map(({ apiHash: _, ...message }) => message),
      };
    },
    '/share/telegram-ack': (body) => {
      if (!proves(body, SHARE_LABELS.ack, body.updateId)) return refused('bad_device_proof');
      const { telegram } = state;
      telegram.waiting = telegram.waiting.filter(
        ({ updateId, apiHash }) => updateId !== body.updateId || telegram.pollers.get(apiHash) !== my,
      );
      return {};
    },
    '/share/telegram-send': (body) => {
      const { links, pollers, delivered, discarded } = state.telegram;
      const chatId = textOf(body.chatId);
      if (pollers.get(links.get(chatId) ?? '') !== my) return refused('not_allowed', { permanent: true });
      const piece = pieceOf(body);
      if (!delivered.has(piece) && !discarded.has(piece)) delivered.set(piece, { chatId, text: textOf(body.text) });
      return {};
    },
    '/share/telegram-unlink': (body) => {
      const { telegram } = state;
      for (const [chatId, hash] of telegram.links) if (hash === body.apiHash) telegram.links.delete(chatId);
      if (body.revokeApi) telegram.waiting = telegram.waiting.filter(({ apiHash }) => apiHash !== body.apiHash);
      return {};
    },
    '/share/telegram-resolve': (body) => {
      if (body.action !== 'discard') return refused('bad_request');
      if (state.telegram.delivered.has(pieceOf(body))) return refused('already_delivered');
      state.telegram.discarded.add(pieceOf(body));
      return {};
    },
  } satisfies Record<`/share/${string}`, (body: Fields) => Fields>;
}

const wrapsOf = (body: Fields) => (recordsOf(body.wraps) as unknown as VaultKeyWrap[]).slice(-MAX_WRAPS);

const pieceOf = ({ outId, index }: Fields) => `${outId} ${index}`;

export type ShareRoute = keyof ReturnType<typeof routesFor>;
