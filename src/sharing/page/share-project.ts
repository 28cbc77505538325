// All chats of a workspace go to one person, each as a share of its own.
import { chatsOfWorkspace, titleOf } from '../../conversations/actions/listing.ts';
import { buildHistory, chatState, convOf, repaintSharePills } from '../../conversations/page/index.ts';
import { shortName } from '../../ui/names.ts';
import { create, holdToast, readyShareService, showSentence } from '../../ui/page/index.ts';
import { listed } from '../../workspaces/list.ts';
import { workspaceState } from '../../workspaces/page/index.ts';
import type { Workspace } from '../../workspaces/records.ts';
import { alongTicks } from './along-ticks.ts';
import { isShared } from './marks.ts';
import { outside } from './outside.ts';
import { type Sending, sendChat } from './sending.ts';
import { shareDialog } from './share-dialog.ts';
import { reasonOf } from './texts.ts';
import { noteWorkspaceShares } from './workspace-shares.ts';

const UNKNOWN = 'No encuentro ese espacio de trabajo.';
const EMPTY = 'Ese espacio de trabajo todavía no tiene chats que compartir.';
const FAILED = 'No se pudo compartir el espacio de trabajo.';
const NONE_CHOSEN = 'No hay ningún chat abierto: marca los cerrados para que vayan.';
const NO_TITLE = 'Chat sin título';
const SHARED_BEFORE =
  'Los marcados con ↔ ya se comparten: no llevarán nada nuevo, y lo que desmarques abajo lo pierden todos.';

/** Refusals after which no chat follows. The next one would be refused, too, or wait as long in vain. */
const ENDS_ALL = new Set(['http_0', 'http_401', 'no_such_user', 'self_share', 'no_room']);

/** The chats that are shared with a workspace. What another person shared is not this user's to hand on. */
const chatsOf = (workspace: Workspace) =>
  chatsOfWorkspace(chatState.conversations, workspace, workspaceState.WORKSPACES).filter(
    ({ sharedClone }) => !sharedClone,
  );

/**
 * Sends the chats one by one, until the user closes the dialog. Answers the address that each has reached, and why more
 * did not get there.
 */
async function sendAll(chats: Sending['chat'][], common: Omit<Sending, 'chat'>, name: string, isOpen: () => boolean) {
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
    if (ENDS_ALL.has(error) || !isOpen()) break;
  }
  return { sent, error };
}

const namesOf = (chats: Sending['chat'][]) =>
  create(
    'ul',
    { className: 'oc-names', tabIndex: 0 },
    ...chats.map((chat) => create('li', {}, `${isShared(chat.id) ? '↔ ' : ''}${shortName(titleOf(chat)) || NO_TITLE}`)),
  );

const counted = (count: number, one: string, many: string) => (count === 1 ? one : many.replace('N', String(count)));

/** Names the chats that go, and those that go only if the user says so: a closed one may be old, and forgotten. */
function chatChoice({ panels }: Workspace, chats: Sending['chat'][]) {
  const { open = [], closed = [] } = Object.groupBy(chats, ({ id }) => (panels.includes(id) ? 'open' : 'closed'));
  const box = create('input', { type: 'checkbox', id: 'shClosed' });
  const label = counted(closed.length, 'También el que está cerrado:', 'También los N que están cerrados:');
  return {
    element: create(
      'div',
      { className: 'oc-ticks' },
      ...(open.length > 0
        ? [counted(open.length, 'Va el chat abierto:', 'Van los N chats abiertos:'), namesOf(open)]
        : []),
      ...(closed.length > 0 ? [create('label', { className: 'oc-tick' }, box, label), namesOf(closed)] : []),
      ...(chats.some(({ id }) => isShared(id)) ? [SHARED_BEFORE] : []),
    ),
    chosen: () => (box.checked ? chats : open),
  };
}

/** Sends the chats, and tells how it went. Answers what the user reads when none has got there. */
async function share(
  workspace: Workspace,
  chats: Sending['chat'][],
  common: Omit<Sending, 'chat'>,
  isOpen: () => boolean,
) {
  const name = shortName(workspace.name);
  const { sent, error } = await sendAll(chats, common, name, isOpen);
  repaintSharePills();
  buildHistory();
  const reason = reasonOf(error, common.service.name) ?? '';
  const [to] = sent.values();
  if (!to) return `${FAILED} ${reason}`;
  // Its record may be another one by now.
  const now = listed(workspaceState.WORKSPACES, workspace.id);
  if (now) noteWorkspaceShares(now, [...sent.keys()], to);
  const failed = chats.length - sent.size;
  const missing =
    error || isOpen()
      ? ` (${counted(failed, '1 chat falló', 'N chats fallaron')}). ${reason}`
      : `. Lo has cancelado: ${counted(failed, 'el último chat se queda aquí', 'los N últimos chats se quedan aquí')}.`;
  showSentence(`Espacio de trabajo «${name}» compartido con ${shortName(to)}${failed > 0 ? missing : ''}`);
}

export async function shareProject(wsId: string): Promise<void> {
  const workspace = listed(workspaceState.WORKSPACES, wsId);
  if (!workspace) return showSentence(UNKNOWN);
  const service = await readyShareService(outside.api);
  if (!service) return;
  const chats = chatsOf(workspace);
  if (chats.length === 0) return showSentence(EMPTY);
  const srcFolder = workspace.folder ?? null;
  const choice = chatChoice(workspace, chats);
  const ticks = alongTicks(srcFolder);
  shareDialog({
    title: 'Compartir espacio de trabajo',
    body: [
      [
        'De ',
        create('b', {}, shortName(workspace.name)),
        ' irá una copia de estos chats al historial de la otra persona, y quedarán sincronizados.',
      ],
      choice.element,
      ticks.element,
    ],
    service: service.name,
    async send(email, isOpen) {
      const going = choice.chosen();
      if (going.length === 0) return NONE_CHOSEN;
      const common = { srcFolder, along: ticks.chosen(), workspace: workspace.name, email, service };
      return share(workspace, going, common, isOpen);
    },
  });
}
