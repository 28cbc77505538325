// Chats that are to be deleted are withdrawn for the others, too, if the user wants that.
import { attemptAsync } from '../../base/answer.ts';
import { titleOf } from '../../conversations/actions/listing.ts';
import { buildHistory, convOf, repaintSharePills, type Withdrawal } from '../../conversations/page/index.ts';
import { shortName } from '../../ui/names.ts';
import { create, holdToast, learnShareService, showSentence } from '../../ui/page/index.ts';
import { isSameAddress } from '../addresses.ts';
import { listOf, othersOf } from '../members.ts';
import type { ChatShareRecord } from '../records.ts';
import { shareElsewhere } from './marks.ts';
import { outside } from './outside.ts';
import { reasonOf } from './texts.ts';
import { dropEndedShares } from './workspace-shares.ts';

const NO_TITLE = 'Chat sin título';
const ANYBODY = 'los demás';
const WHAT_THEN = 'Lo nuevo ya no llega a su equipo; lo recibido se queda allí.';
const WITHDRAWING = 'Retirando lo compartido…';
const NOTHING_DELETED = 'No se ha eliminado nada: no he podido retirar';
const ONLY_HERE = 'Sin la marca se elimina sólo para ti.';

/** Withdraws a share. Answers why the others still have the chat; nothing once they have not. */
export async function withdraw({ shareId, account }: ChatShareRecord): Promise<string | undefined> {
  const { api } = outside;
  const service = await learnShareService(api);
  if (service.missing) return service.missing;
  // To another account the service denies every share, also one that goes on.
  if (account && !isSameAddress(account, service.email))
    return `Lo compartiste como ${account}, y ahora usas ${service.email}.`;
  const answer = await attemptAsync(() => api.shareRevoke(shareId));
  if (answer?.ok || answer?.error === 'not_found') return undefined;
  const code = answer?.error ?? 'error';
  return reasonOf(code, service.name) ?? `${service.name}: ${code}.`;
}

/** The share of a chat that is this user's to withdraw. */
function ownShareOf(convId: string): ChatShareRecord | undefined {
  const record = outside.book.of(convId) ?? shareElsewhere(convId);
  return record?.owner ? record : undefined;
}

/** Forgets a share that is over, also one that was not in this computer's book. */
export function forget(convId: string, record: ChatShareRecord): boolean {
  const { book } = outside;
  if (!book.of(convId)) book.set(convId, record);
  return book.end(convId);
}

const nameOf = (convId: string) => {
  const chat = convOf(convId);
  return `«${(chat && shortName(titleOf(chat))) || NO_TITLE}»`;
};

/**
 * Withdraws chats one after another, until one cannot be. Each is forgotten at once, so a second try goes on where this
 * one ended. `gone`: those that the others no longer share.
 */
export async function withdrawAll(convIds: readonly string[]): Promise<{ gone: string[]; failure?: string }> {
  const gone: string[] = [];
  for (const convId of convIds) {
    const share = ownShareOf(convId);
    const reason = share && (await withdraw(share));
    if (reason) return { gone, failure: `${NOTHING_DELETED} ${nameOf(convId)}. ${reason}` };
    if (share) forget(convId, share);
    if (share) gone.push(convId);
  }
  return { gone };
}

function labelFor(convIds: string[]): string {
  const records = convIds.map(ownShareOf).filter((record) => record !== undefined);
  const others = listOf([...new Set(records.flatMap(othersOf))]) || ANYBODY;
  const chats = convIds.length === 1 ? 'el chat' : `los ${convIds.length} chats`;
  return `Retirar también ${chats} que compartes con ${others}. ${WHAT_THEN}`;
}

/** Offers to withdraw those of the chats that this user shares. Nothing when he shares none of them. */
export function offerWithdrawal(convIds: readonly string[]): Withdrawal | undefined {
  const shared = convIds.filter(ownShareOf);
  if (shared.length === 0) return undefined;
  const box = create('input', { type: 'checkbox', checked: true });
  let gone: string[] = [];
  return {
    tick: create('label', { className: 'oc-tick' }, box, labelFor(shared)),
    hasWithdrawn: () => gone.length > 0,
    async carryOut() {
      if (!box.checked) return true;
      const release = holdToast(WITHDRAWING);
      const { failure, ...withdrawn } = await withdrawAll(shared).finally(release);
      gone = withdrawn.gone;
      dropEndedShares();
      repaintSharePills();
      buildHistory();
      const ended = gone.length > 0 ? ` Ya no se comparten: ${listOf(gone.map(nameOf))}.` : '';
      if (failure) showSentence(`${failure} ${ONLY_HERE}${ended}`);
      return !failure;
    },
  };
}
