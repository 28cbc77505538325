// The turn that continues a cut reply often repeats directives that have already run.

import { _dirSig } from '../agents/directives.ts';
import type { MaybeText } from '../base/prose.ts';
import { sha256OfText } from '../base/sha256.ts';
import { REPORTS } from './directive-names.ts';
import { protocolText, replaceOutsideCode } from './visible.ts';

/** Directives that may come again: what becomes of a card is kept with the card, and reading a chat changes nothing. */
export const REPEATABLE = ['kanban_done', 'kanban_play', 'read_agent'];

/** The directives that are written without a payload. */
const BARE = ['close_panel', 'sleep_when_idle'];

/** A pattern for a place where no name of the list stands. */
const noneOf = (names: readonly string[]) => `(?!(?:${names.join('|')})(?!\\w))`;

/**
 * Every directive, also a new one, but those that may come again. Groups: the name and payload of one that has a payload,
 * or the bare name.
 */
export const CHAIN_DIRS = new RegExp(
  `@@ZUV:${noneOf([...REPORTS, ...REPEATABLE])}(?:${noneOf(BARE)}(\\w+):([A-Z0-9+/=\\s]+)|(\\w+))@@(?!ZUV:)`,
  'gi',
);

export interface ChainDirective {
  /** The name in lower case. */
  kind: string;
  identity: string;
}

/** The fields of a panel that the filter reads and writes. */
export interface ChainOwner {
  _directiveHashes?: ReadonlyMap<string, string>;
  _directiveReplay?: ReadonlySet<string>;
  _contDirs?: readonly string[] | null;
  _turnDirs?: string[];
}

function directiveOf(name?: string, payload?: string, bareName?: string): ChainDirective {
  const written = name ?? bareName ?? '';
  return { kind: written.toLowerCase(), identity: _dirSig(written, payload) };
}

/** The reply's directives outside quotations, in order. */
export function chainDirectives(text: MaybeText): ChainDirective[] {
  return Array.from(protocolText(text).matchAll(CHAIN_DIRS), ([, ...groups]) => directiveOf(...groups));
}

/** A chain knows a directive by the hash of its identity. Old stored chains hold the identity itself. */
export function chainKey(identityOrKey: string): string {
  return /^[0-9a-f]{64}$/.test(identityOrKey) ? identityOrKey : sha256OfText(identityOrKey);
}

/**
 * The reply without the directives that an earlier reply ran; two equal ones within this reply both stay.
 * Leaves the chain's keys, this reply's included, in the owner's `_turnDirs`.
 */
export function chainDedupeDirectives(text: MaybeText, owner?: ChainOwner | null): string {
  if (!owner) return text ?? '';
  const ran = new Set(Array.from(owner._directiveReplay ?? owner._contDirs ?? [], chainKey));
  const chain = new Set(ran);
  const hashes = new Map(owner._directiveHashes);
  const rest = replaceOutsideCode(text, CHAIN_DIRS, (written, name, payload, bareName) => {
    const { identity } = directiveOf(name, payload, bareName);
    const key = hashes.get(identity) ?? chainKey(identity);
    hashes.set(identity, key);
    chain.add(key);
    return ran.has(key) ? '' : written;
  });
  owner._turnDirs = [...chain];
  return rest;
}
