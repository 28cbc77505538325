// What agents and the page are shown of the vault.
import type { VaultSurfaceEntry } from './channels.ts';
import { isIncomplete } from './incomplete.ts';
import { LockedStore } from './locked.ts';
import type { Vault, VaultItem } from './records.ts';

const UNAVAILABLE =
  'The encrypted vault is UNAVAILABLE because it could not be read or decrypted. Do not treat it as empty and do not modify it.';
const EMPTY = 'The encrypted vault is currently EMPTY.';

/** The lock behind a failed load or save, when that is why. */
export function lockOf(failure: unknown): LockedStore | undefined {
  const { cause } = failure as { cause?: unknown };
  return cause instanceof LockedStore ? cause : undefined;
}

function describe(load: () => Vault, list: (entries: Map<string, VaultItem>) => string): string {
  try {
    return [...load()].map(([project, entries]) => `Project "${project}":${list(entries)}`).join('\n') || EMPTY;
  } catch (failure) {
    return [UNAVAILABLE, lockOf(failure)?.forAgents].filter(Boolean).join(' ');
  }
}

/** With every value in the clear: only for an agent's prompt. Never throws. */
export function snapshotOf(load: () => Vault): string {
  return describe(load, (entries) => [...entries].map(([name, { data }]) => `\n  - ${name}: ${data}`).join(''));
}

/** Never throws. */
export function indexOf(load: () => Vault): string {
  return describe(load, (entries) => ` ${[...entries.keys()].join(', ')}`);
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
