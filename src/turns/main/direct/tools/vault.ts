// The credential vault.
import type { Fields } from '../../../../base/json.ts';
import { asText, projectOf } from '../../../../vault/document.ts';
import { consequencesOf } from '../../../../vault/losses.ts';
import { markOf, onOneLine } from '../../../../vault/views.ts';
import type { DirectPorts } from '../ports.ts';
import type { Tool } from './tool.ts';

/** `project` is where the entry lies; `address` is how the model named it. */
function entryOf(input: Fields) {
  const address = { project: asText(input.project), name: asText(input.name) };
  if (!address.name) throw new Error('"name" is required.');
  // Callers look up and report under the resolved `project`, but hand `address` to the vault for
  // changes. Only the name is required here.
  return { address, project: projectOf(address), name: address.name };
}

const noCredential = (name: string, project: string) => `No credential "${name}" in project "${project}".`;

const notNamed = (name: string) =>
  `The user has not named "${name}", so its value stays in the vault. Ask for it by its full name, as in "May I use ` +
  `«${name}»?", and end your turn there: with a yes you get it in the next one.`;

/**
 * The tools keep no entries of their own between calls. An unknown credential comes back as a
 * sentence for the model, while a missing argument throws.
 */
export function vaultTools({ vault }: Pick<DirectPorts, 'vault'>) {
  return {
    vault_set(input) {
      const { address, project, name } = entryOf(input);
      // A forgotten argument must not empty a credential.
      const forgotten = input.data === undefined || input.data === null;
      // It throws only where there is data to lose. A new name without data goes on to `setEntry`,
      // and an explicit empty string does not count as forgotten.
      if (forgotten && vault.loadVault().get(project)?.get(name)?.data) throw new Error('"data" is required.');
      const change = vault.setEntry(address, input.data);
      const done = change.hasReplaced ? 'Replaced' : 'Stored';
      return `${done} credential "${name}" under project "${project}" (encrypted)${consequencesOf(change)}.`;
    },

    vault_get(input, { mayHave }) {
      const { project, name } = entryOf(input);
      const item = vault.loadVault().get(project)?.get(name);
      if (!item) return noCredential(name, project);
      // Permission is asked for the resolved project and comes after the lookup, so a name that
      // does not exist is reported as such and the model does not ask the user for it.
      if (!mayHave(project, name)) return notNamed(name);
      // The listings append the mark straight to a name. Here it gets its own line above the
      // value, so it is trimmed, and a blank one adds no line.
      const mark = markOf(project, item).trim();
      return mark ? `${mark}\n${item.data}` : item.data;
    },

    // Without a project it lists the projects with their entry counts, as in `shop (3)`; with one,
    // the names inside it. Values are not part of either.
    vault_list(input) {
      const project = asText(input.project);
      const entries = vault.loadVault();
      if (!project) {
        const lines = [...entries].map(([name, { size }]) => `${onOneLine(name)} (${size})${markOf(name)}`);
        return lines.length > 0 ? ['Vault projects:', ...lines].join('\n') : 'Vault is empty.';
      }
      // An unknown project becomes an empty list and gets the same answer as one without entries.
      const names = [...(entries.get(project) ?? [])].map(([name, item]) => onOneLine(name) + markOf(project, item));
      return names.length > 0
        ? [`Credentials in "${project}":`, ...names].join('\n')
        : `No credentials in "${project}".`;
    },

    vault_delete(input) {
      const { address, project, name } = entryOf(input);
      const change = vault.deleteEntry(address);
      // A falsy change means that there was nothing to delete.
      return change ? `Deleted "${name}" from "${project}"${consequencesOf(change)}.` : noCredential(name, project);
    },
  } satisfies Record<string, Tool>;
}
