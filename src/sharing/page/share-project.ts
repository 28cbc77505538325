// All chats of a workspace go to one person, each as a share of its own.
import { livesIn } from '../../conversations/actions/listing.ts';
import { buildHistory, chatState, convOf, repaintSharePills } from '../../conversations/page/index.ts';
import { shortName } from '../../ui/names.ts';
import { holdToast, readyShareService, showSentence, zuvWebPrompt } from '../../ui/page/index.ts';
import { listed } from '../../workspaces/list.ts';
import { workspaceState } from '../../workspaces/page/index.ts';
import type { Workspace } from '../../workspaces/records.ts';
import { outside } from './outside.ts';
import { type Sending, sendChat } from './sending.ts';
import { reasonOf } from './texts.ts';
import { noteWorkspaceShares } from './workspace-shares.ts';

const UNKNOWN = 'No encuentro ese espacio de trabajo.';
const EMPTY = 'Ese espacio de trabajo todavía no tiene chats que compartir.';
const FAILED = 'No se pudo compartir el espacio de trabajo.';

/** Refusals after which no chat follows. The next one would be refused, too, or wait as long in vain. */
const ENDS_ALL = new Set(['http_0', 'http_401', 'no_such_user', 'self_share', 'no_room']);

/**
 * The chats that are shared with a workspace. What another person shared is not this user's to hand on. Nor are all
 * chats without a folder this workspace's own, so one that has none gives only those that it shows.
 */
const chatsOf = ({ folder, panels }: Workspace) =>
  chatState.conversations.filter(
    (chat) => !chat.sharedClone && livesIn(chat, folder) && (folder || panels.includes(chat.id)),
  );

/** Sends the chats one by one. Answers the address that each has reached, and why more did not get there. */
async function sendAll(chats: Sending['chat'][], common: Omit<Sending, 'chat'>, name: string) {
  const sent = new Map<string, string>();
  let error = '';
  for (const [at, { id }] of chats.entries()) {
    const chat = convOf(id);
    if (!chat) continue;
    const release = holdToast(`Compartiendo «${name}»: chat ${at + 1} de ${chats.length}…`);
    const answer = await sendChat({ ...common, chat });
    release();
    if (answer.ok) sent.set(id, answer.to);
    else error = answer.error;
    if (ENDS_ALL.has(error)) break;
  }
  return { sent, error };
}

export async function shareProject(wsId: string): Promise<void> {
  const workspace = listed(workspaceState.WORKSPACES, wsId);
  if (!workspace) return showSentence(UNKNOWN);
  const service = await readyShareService(outside.api);
  if (!service) return;
  if (chatsOf(workspace).length === 0) return showSentence(EMPTY);
  const name = shortName(workspace.name);
  const question = `¿Con qué correo de ${service.name} quieres compartir el espacio de trabajo «${name}»?`;
  const email = (await zuvWebPrompt(question))?.trim();
  if (!email) return;

  const chats = chatsOf(workspace);
  const common = { srcFolder: workspace.folder ?? null, workspace: workspace.name, email, service };
  const { sent, error } = await sendAll(chats, common, name);
  repaintSharePills();
  buildHistory();
  const reason = reasonOf(error, service.name) ?? '';
  const [to] = sent.values();
  if (!to) return showSentence(`${FAILED} ${reason}`);
  // Its record may be another one by now.
  const now = listed(workspaceState.WORKSPACES, wsId);
  if (now) noteWorkspaceShares(now, [...sent.keys()], to);
  const failed = chats.length - sent.size;
  const missing = failed > 0 ? ` (${failed} ${failed === 1 ? 'chat falló' : 'chats fallaron'}). ${reason}` : '';
  showSentence(`Espacio de trabajo «${name}» compartido con ${shortName(to)}${missing}`);
}
