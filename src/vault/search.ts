// What the vault's view shows of the entries: those that the user looks for, by project.
import { plain as _vNorm } from '../plans/objective/letters.ts';
import type { VaultSurfaceEntry } from './channels.ts';

/** The types of credentials, which only the search knows. The first rule that fits a name gives its type. */
const TYPES: readonly [RegExp, string][] = [
  [/private key|id_rsa|\.key\b|\brsa\b/, 'SSH / private keys'],
  [/api key|apikey|sk-/, 'API keys'],
  [/\btoken\b/, 'Tokens'],
  [/\bssh\b|ubuntu@|root@|\bvps\b|servidor|server/, 'Server / SSH logins'],
  [/base de datos|database|\b(?:mysql|mongo|bd)\b/, 'Databases'],
  [/secret|hmac|bridge/, 'Secrets'],
  [/pass|contraseña|cpanel|\bpanel\b|cuenta|account/, 'Passwords / accounts'],
];

export function vaultType(name: string): string {
  const lower = name.toLowerCase().normalize('NFC');
  return TYPES.find(([rule]) => rule.test(lower))?.[1] ?? 'Other';
}

export function entriesFor(query: string, entries: readonly VaultSurfaceEntry[]): readonly VaultSurfaceEntry[] {
  const wanted = _vNorm(query).trim();
  if (!wanted) return entries;
  return entries.filter(({ project, name }) =>
    [project, name, vaultType(name)].some((text) => _vNorm(text).includes(wanted)),
  );
}

/** Groups the entries: projects by name, the entries of each as they came. */
export function byProject(entries: readonly VaultSurfaceEntry[]): [project: string, VaultSurfaceEntry[]][] {
  const groups = new Map<string, VaultSurfaceEntry[]>();
  for (const entry of entries) {
    const group = groups.get(entry.project);
    if (group) group.push(entry);
    else groups.set(entry.project, [entry]);
  }
  return [...groups].sort(([one], [other]) => (one < other ? -1 : 1));
}
