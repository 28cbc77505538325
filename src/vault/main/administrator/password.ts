import { attempt } from '../../../base/answer.ts';
import type { VaultStore } from '../store.ts';

/** The names under which users keep it. */
const NAME = /mac(?:os)?\s*admin|admin(?:istrator)?\s*(?:password|sudo)|sudo\s*password|contrase\S*\s*(?:de\s+)?admin/i;

/** The first that is not blank. None, too, while the vault cannot be read. */
export function getMacAdminPasswordFromVault({ loadVault }: Pick<VaultStore, 'loadVault'>): string | undefined {
  const projects = [...(attempt(loadVault)?.values() ?? [])];
  return projects
    .flatMap((entries) => [...entries])
    .filter(([name]) => NAME.test(name))
    .map(([, { data }]) => data.trim())
    .find(Boolean);
}
