/*
 * Puts people and parts into words for texts: who else shares a chat, and lists of names.
 */
import { linesFor, shortName } from '../ui/names.ts';
import { isSameAddress } from './addresses.ts';
import type { ChatShareRecord } from './records.ts';

const LISTED = 6;

/** Those who share a chat with this user. */
export const othersOf = ({ members, account }: ChatShareRecord) =>
  members.filter((address) => !isSameAddress(address, account)).map(shortName);

export const listOf = (names: string[]) => linesFor(names, LISTED).join(', ');

/**
 * Joins as Spanish does: a, b and c give "a, b y c".
 */
export const inOneSentence = (parts: string[]) => new Intl.ListFormat('es').format(parts);
