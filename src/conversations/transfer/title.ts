import { shortened } from '../../base/prose.ts';
import { KiB } from '../../base/sizes.ts';
import type { ImportedMessage } from '../imported.ts';
import { AUTOMATIC_TITLE_MAX } from '../record/derive.ts';

const UNTITLED = 'Imported chat';

/** How much of a message is looked at: a pasted log of many megabytes is not tidied whole for its first words. */
const LOOKED_AT = 256 * KiB;

/** Matches what the editor or the CLI wrote in the user's name. */
const INJECTED =
  /^(?:$|<(?:ide_opened_file|system-reminder|command-(?:name|message|args)|local-command)|Caveat:|\[Request interrupted|This session is being continued)/i;
const OPENED_FILE = /<ide_opened_file>.*?(?:<\/ide_opened_file>|$)/gis;
const TAG = /<[^<>]+>/g;

const isUsers = ({ role }: ImportedMessage) => role === 'user';

const isInjected = ({ content }: ImportedMessage) => INJECTED.test(content.trimStart());

export function opensWithInjected(messages: readonly ImportedMessage[]): boolean {
  const first = messages.find(isUsers);
  return first !== undefined && isInjected(first);
}

export function importTitle(messages: readonly ImportedMessage[]): string {
  const first = messages.find((message) => isUsers(message) && !isInjected(message)) ?? messages.find(isUsers);
  const words = (first?.content ?? '')
    .slice(0, LOOKED_AT)
    .replace(OPENED_FILE, '')
    .replace(TAG, ' ')
    .replace(/^#+/, '');
  return shortened(words, AUTOMATIC_TITLE_MAX) || UNTITLED;
}
