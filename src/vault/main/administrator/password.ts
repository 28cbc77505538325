import { attempt } from '../../../base/answer.ts';
import { markOf } from '../../views.ts';
import type { VaultStore } from '../store.ts';

/** The names under which users keep it. */
const NAME = /mac(?:os)?\s*admin|admin(?:istrator)?\s*(?:password|sudo)|sudo\s*password|contrase\S*\s*(?:de\s+)?admin/i;

/** The first that is not blank and that nobody else has written. None, too, while the vault cannot be read. */
export function getMacAdminPasswordFromVault({ loadVault }: Pick<VaultStore, 'loadVault'>): string | undefined {
  const projects = [...(attempt(loadVault) ?? [])];
  return projects
    .flatMap(([project, entries]) => [...entries].filter(([, item]) => !markOf(project, item)))
    .filter(([name]) => NAME.test(name))
    .map(([, { data }]) => data.trim())
    .find(Boolean);
}
