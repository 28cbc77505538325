// Credentials that an agent has the application keep or delete. Nothing counts as done before the vault has answered.
import { type Answer, attempt, messageOf } from '../../base/answer.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { encodedDirective, fieldsOf } from '../../outcome/directives/directive.ts';
import { actOf } from '../../outcome/directives/refusals.ts';
import { toldAs } from '../../outcome/line-text.ts';
import type { Directive } from '../../outcome/reply-outcome.ts';
import type { VaultAddress, VaultChange } from '../channels.ts';
import { asText, DEFAULT_PROJECT } from '../document.ts';
import { consequencesOf } from '../losses.ts';

function addressIn(text: string): Required<VaultAddress> | undefined {
  const { project, name } = fieldsOf(text);
  return asText(name) ? { project: asText(project) || DEFAULT_PROJECT, name: asText(name) } : undefined;
}

async function told(
  { directive, done, failed }: { directive: string; done: (change: VaultChange) => string; failed: string },
  name: string,
  change: Promise<Answer<VaultChange>>,
): Promise<string> {
  const answer = await change.catch((failure) => ({ ok: false as const, error: messageOf(failure) }));
  if (answer.ok) return `${done(answer)} credential “${name}”${consequencesOf(answer)}`;
  return toldAs(
    `⚠ could not ${failed} credential “${name}”${answer.error && ` (${answer.error})`}`,
    `No he podido ${actOf(directive)} “${name}”. Mira en Vault qué pasa, y pídemelo otra vez.`,
  );
}

const SET: Parameters<typeof told>[0] = {
  directive: 'vault_set',
  done: ({ hasReplaced }) => (hasReplaced ? 'replaced' : 'stored'),
  failed: 'store',
};
const DELETED: Parameters<typeof told>[0] = { directive: 'vault_delete', done: () => 'deleted', failed: 'delete' };

/** The directives on credentials. A reply's new ones are kept before any is deleted. Each change calls `onChange`. */
export function credentialDirectives(context: Pick<PageContext, 'api'>, onChange: () => void): Directive[] {
  // The directive is carried out, whatever fails at showing it.
  const show = () => void attempt(onChange);
  return [
    encodedDirective({
      name: 'vault_set',
      evenWhenOver: true,
      read(text) {
        const address = addressIn(text);
        const { data = null } = fieldsOf(text);
        return address && data !== null ? { ...address, data: asText(data) } : undefined;
      },
      carryOut: ({ project, name, data }) => told(SET, name, context.api.vaultSet(project, name, data)).finally(show),
    }),
    encodedDirective({
      name: 'vault_delete',
      read: addressIn,
      carryOut: ({ project, name }) => told(DELETED, name, context.api.vaultDelete(project, name)).finally(show),
    }),
  ];
}
