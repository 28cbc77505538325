// The credential vault. Nothing waits between a load and its save, so two changes never interleave.
import type { Fields } from '../../../../base/json.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import { asText, deleteEntry, projectOf, setEntry } from '../../../../vault/document.ts';
import type { DirectPorts } from '../ports.ts';
import type { Tool } from './tool.ts';

/** `project` is where the entry lies; `address` is how the model named it. */
function entryOf(input: Fields) {
  const address = { project: asText(input.project), name: asText(input.name) };
  if (!address.name) throw new Error('"name" is required.');
  return { address, project: projectOf(address), name: address.name };
}

const noCredential = (name: string, project: string) => `No credential "${name}" in project "${project}".`;

export function vaultTools({ services: { clock } }: MainContext, ports: Pick<DirectPorts, 'vault'>) {
  return {
    vault_set(input) {
      const { address, project, name } = entryOf(input);
      const vault = ports.vault.loadVault();
      // A forgotten argument must not empty a credential.
      const forgotten = input.data === undefined || input.data === null;
      if (forgotten && vault.get(project)?.get(name)?.data) throw new Error('"data" is required.');
      setEntry(vault, address, { data: asText(input.data), updatedAt: clock.now() });
      ports.vault.saveVault(vault);
      return `Stored credential "${name}" under project "${project}" (encrypted).`;
    },

    vault_get(input) {
      const { project, name } = entryOf(input);
      return ports.vault.loadVault().get(project)?.get(name)?.data ?? noCredential(name, project);
    },

    vault_list(input) {
      const project = asText(input.project);
      const vault = ports.vault.loadVault();
      if (!project) {
        const lines = [...vault].map(([name, entries]) => `${name} (${entries.size})`);
        return lines.length > 0 ? ['Vault projects:', ...lines].join('\n') : 'Vault is empty.';
      }
      const names = [...(vault.get(project)?.keys() ?? [])];
      return names.length > 0
        ? [`Credentials in "${project}":`, ...names].join('\n')
        : `No credentials in "${project}".`;
    },

    vault_delete(input) {
      const { address, project, name } = entryOf(input);
      const vault = ports.vault.loadVault();
      if (!deleteEntry(vault, address)) return noCredential(name, project);
      ports.vault.saveVault(vault);
      return `Deleted "${name}" from "${project}".`;
    },
  } satisfies Record<string, Tool>;
}
