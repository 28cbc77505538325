// Where the user confirms a sign-in, as the Grok CLI prints it.
import { stripVTControlCharacters } from 'node:util';
import { attempt } from '../../../../../base/answer.ts';
import type { GrokDeviceAuth } from '../../../../records.ts';

const ADDRESS = /https?:\/\/\S+/gi;
const CODE = /Confirm this code in your browser:\s+([a-z\d]{4}-[a-z\d]{4})\b/i;

/** Whether this is xAI's own page, asked for this code and nothing else: the application opens no other address. */
function isDevicePage(address: string, code: string, xaiAccounts: string): boolean {
  const asked = address.replace(/[^=]*$/, (value) => value.toUpperCase());
  return asked === `${xaiAccounts}/oauth2/device?user_code=${code}`;
}

/** The code and its address, as the CLI printed them. Nothing until both are there. */
export function parseDeviceAuthOutput(output: string, xaiAccounts: string): GrokDeviceAuth | undefined {
  const text = stripVTControlCharacters(output);
  const code = CODE.exec(text)?.[1]?.toUpperCase();
  if (!code) return undefined;
  const addresses = (text.match(ADDRESS) ?? []).map((address) => attempt(() => new URL(address).href) ?? '');
  const url = addresses.find((address) => isDevicePage(address, code, xaiAccounts));
  return url ? { url, code } : undefined;
}
