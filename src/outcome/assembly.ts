// Puts a deliverable together from the units that earlier turns stored and the current reply, saying nothing twice.

import { findText } from '../base/find.ts';
import { type MaybeText, trimLineEnds } from '../base/prose.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { deliveryProtocol } from './delivery-blocks.ts';
import { reportsIn } from './progress-reports.ts';
import { covers, type MaybeScopes, overlaps, sameScopes } from './scopes.ts';

export type MaybeMessages = readonly ChatMessage[] | null | undefined;
export type MaybeOwners = Iterable<string> | null | undefined;

export interface DeliverablePart {
  text: string;
  scopes?: MaybeScopes;
  /** The stored message that holds it; none for the current reply. */
  unit?: ChatMessage;
}

interface ComparablePart extends DeliverablePart {
  plain: string;
}

/** The text as deliveries are compared. Indentation and empty lines stay: two that differ in them are different. */
function plainForm(text: MaybeText): string {
  return trimLineEnds((text ?? '').replaceAll('\r\n', '\n')).trim();
}

function comparable(part: DeliverablePart): ComparablePart {
  return { ...part, plain: plainForm(part.text) };
}

function containsPlain(outer: string, inner: string): boolean {
  return inner !== '' && findText(outer, inner) >= 0;
}

export function contiene(outer: MaybeText, inner: MaybeText): boolean {
  return containsPlain(plainForm(outer), plainForm(inner));
}

function includesPart(outer: ComparablePart, inner: ComparablePart): boolean {
  return covers(outer.scopes, inner.scopes) && containsPlain(outer.plain, inner.plain);
}

/** Whether the application, not the user, asked for the current turn. */
export function harnessRedriven(messages: MaybeMessages): boolean {
  return messages?.findLast(({ role, _shared }) => role === 'user' && !_shared)?._redrive === true;
}

/** Whose deliverable is wanted: that of `scopes` or, without them, that of `owners`. */
interface Wanted {
  owners: ReadonlySet<string>;
  scopes: MaybeScopes;
}

/**
 * The wanted scopes of an old message, which names only owners. An owner of several cards does not tell which one it
 * means.
 */
function scopesOfOwners({ scopes }: Wanted, owners: readonly string[] | undefined): MaybeScopes {
  return scopes?.filter((scope) => !scope.grouped && owners?.includes(scope.owner));
}

function concerns(wanted: Wanted, scopes: MaybeScopes, owners: readonly string[] | undefined): boolean {
  if (!wanted.scopes) return Boolean(owners?.some((owner) => wanted.owners.has(owner)));
  return scopes ? overlaps(scopes, wanted.scopes) : Boolean(scopesOfOwners(wanted, owners)?.length);
}

function afterRejection(parts: ComparablePart[], message: ChatMessage, wanted: Wanted): ComparablePart[] {
  const rejected = message._reviewRejectedScopes;
  if (!concerns(wanted, rejected, message._reviewRejectedOwners)) return parts;
  return rejected?.length ? parts.filter((part) => part.scopes && !overlaps(part.scopes, rejected)) : [];
}

function unitOf(message: ChatMessage, wanted: Wanted): ComparablePart | undefined {
  const { _deliveryScopes: scopes, _countedDraftOwners: owners } = message;
  if (message._deliverySuperseded || message.role !== 'assistant' || !concerns(wanted, scopes, owners))
    return undefined;
  if (wanted.scopes && scopes && !covers(wanted.scopes, scopes)) return undefined;
  const text = (message._deliveryChunk || message.content || '').trim();
  return text ? comparable({ text, scopes: scopes ?? scopesOfOwners(wanted, owners), unit: message }) : undefined;
}

/** The test whether the current reply takes a unit's place: it contains it, or the unit is a `whole` answer. */
function replacedBy(text: string, { owners, scopes }: Wanted): (unit: ComparablePart, whole: boolean) => boolean {
  if (!scopes) {
    const plain = plainForm(text);
    return (unit, whole) => !unit.scopes && owners.size === 1 && (whole || containsPlain(plain, unit.plain));
  }
  const current = deliveryProtocol(text, scopes);
  const chunks = current.valid ? current.chunks.map(comparable) : [];
  return (unit, whole) =>
    chunks.some(
      (chunk) =>
        includesPart(chunk, unit) ||
        (whole && covers(chunk.scopes, unit.scopes) && sameScopes(chunk.scopes, unit.scopes)),
    );
}

export function deliverableParts(
  text: MaybeText,
  messages: MaybeMessages,
  owners: MaybeOwners,
  scopes: MaybeScopes,
  raw: MaybeText,
): DeliverablePart[] {
  const wanted = { owners: new Set(owners), scopes };
  const redriven = harnessRedriven(messages);
  const reported = reportsIn(raw ?? text);
  const isReplaced = replacedBy(text ?? '', wanted);
  let parts: ComparablePart[] = [];
  for (const message of messages ?? []) {
    parts = afterRejection(parts, message, wanted);
    const unit = unitOf(message, wanted);
    if (!unit) continue;
    // An answer without a report that is asked for again, and given again without one, is not a part of a longer one.
    const whole = redriven && message._deliveryReported === false && !reported(unit.scopes);
    if (isReplaced(unit, whole) || parts.some((part) => includesPart(part, unit))) continue;
    parts = [...parts.filter((part) => !includesPart(unit, part)), unit];
  }
  return text ? [...parts, { text }] : parts;
}

export function joinParts(parts: readonly DeliverablePart[]): string {
  return parts.map((part) => part.text).join('\n\n');
}

/**
 * Puts the whole deliverable together. `text` is the current reply as it is shown, `raw` the same with its directives.
 * Throws on a stored list of scopes that has the wrong shape, rather than deliver less without a word.
 */
export function assemble(
  text: MaybeText,
  messages: MaybeMessages,
  owners: MaybeOwners,
  scopes?: MaybeScopes,
  raw?: MaybeText,
): string {
  return joinParts(deliverableParts(text, messages, owners, scopes, raw));
}
