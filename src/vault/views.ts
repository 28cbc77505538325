// What agents and the page are shown of the vault. For agents, undefined stands for a vault that could not be loaded.
import type { VaultSurfaceEntry } from './channels.ts';
import { isIncomplete } from './incomplete.ts';
import type { Vault, VaultItem } from './records.ts';

const UNAVAILABLE =
  'The encrypted vault is UNAVAILABLE because it could not be read or decrypted. Do not treat it as empty and do not modify it.';
const EMPTY = 'The encrypted vault is currently EMPTY.';

function describe(vault: Vault | undefined, list: (entries: Map<string, VaultItem>) => string): string {
  if (!vault) return UNAVAILABLE;
  return [...vault].map(([project, entries]) => `Project "${project}":${list(entries)}`).join('\n') || EMPTY;
}

/** With every value in the clear: only for an agent's prompt. */
export function snapshotOf(vault: Vault | undefined): string {
  return describe(vault, (entries) => [...entries].map(([name, { data }]) => `\n  - ${name}: ${data}`).join(''));
}

export function indexOf(vault: Vault | undefined): string {
  return describe(vault, (entries) => ` ${[...entries.keys()].join(', ')}`);
}

export function surfaceOf(vault: Vault): VaultSurfaceEntry[] {
  return [...vault].flatMap(([project, entries]) =>
    [...entries].map(([name, { data, updatedAt }]) => ({
      project,
      name,
      updatedAt: typeof updatedAt === 'number' ? updatedAt : 0,
      hasData: data.trim() !== '',
      incomplete: isIncomplete(data),
    })),
  );
}
