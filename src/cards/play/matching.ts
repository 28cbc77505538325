// Which chat and which workspace fit a card that names none.
import type { KanbanCard } from '../../board/records.ts';
import { titleOf } from '../../conversations/actions/listing.ts';
import type { ConversationIndexEntry } from '../../conversations/records.ts';
import { t } from '../../ui/strings.ts';
import type { Workspace } from '../../workspaces/records.ts';
import type { Spaces } from '../ports.ts';

type Chats = readonly ConversationIndexEntry[];

/** The shortest title that is looked for within others. A shorter one is in too many. */
const CONTAINED_MIN = 6;
const TOKEN_MIN = 3;
const SIMILAR = 0.6;
/** Two chats that are closer to each other than this cannot be told apart. */
const CLEARLY_BETTER = 0.05;
const NAMED_IN_TITLE = 0.5;

const _kbNorm = (text: string) =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/[^a-z0-9\s]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();

/** Whether a title says something of its card or chat. What stands in for a missing one does not. */
export const isNamed = (title: string) => !['', t('kbUntitled'), t('newChat')].includes(title.trim());

const _kbTokens = (text: string) =>
  new Set(
    _kbNorm(text)
      .split(' ')
      .filter((word) => word.length >= TOKEN_MIN),
  );

/**
 * Whether the title holds the part from the start of a word: "IA" is not in "Historia", but "Informe" is in "Informes
 * de abril".
 */
const isWithin = (part: string, title: string) => ` ${title}`.includes(` ${part}`);

const sharedBy = (one: ReadonlySet<string>, other: ReadonlySet<string>) =>
  [...one].filter((token) => other.has(token)).length;

const newest = (chats: Chats) => chats.toSorted((one, other) => (other.updatedAt || 0) - (one.updatedAt || 0));

function mostSimilar(title: string, chats: Chats): ConversationIndexEntry | undefined {
  const wanted = _kbTokens(title);
  if (wanted.size < 2) return undefined;
  const likeness = (chat: ConversationIndexEntry) => {
    const tokens = _kbTokens(titleOf(chat));
    const shared = sharedBy(wanted, tokens);
    return shared / (wanted.size + tokens.size - shared);
  };
  const [best, second] = newest(chats)
    .map((chat) => ({ chat, score: likeness(chat) }))
    .filter(({ score }) => score >= SIMILAR)
    .sort((one, other) => other.score - one.score);
  const isClear = !second || (best?.score ?? 0) - second.score >= CLEARLY_BETTER;
  return isClear ? best?.chat : undefined;
}

/** The chat whose title says what the card's does. Never a received one: its sender named it, and reads what is done there. */
export function kbFindAgentForCard(title: string, index: Chats): ConversationIndexEntry | undefined {
  const wanted = isNamed(title) && _kbNorm(title);
  if (!wanted) return undefined;
  const titled = index
    .filter((chat) => chat.id && !chat.sharedClone && isNamed(titleOf(chat)))
    .map((chat) => ({ chat, name: _kbNorm(titleOf(chat)) }));
  const named = (fits: (name: string) => boolean) =>
    newest(titled.flatMap(({ chat, name }) => (fits(name) ? chat : [])))[0];
  return (
    named((name) => name === wanted) ??
    named((name) => name.length >= CONTAINED_MIN && (isWithin(wanted, name) || isWithin(name, wanted))) ??
    mostSimilar(
      title,
      titled.map(({ chat }) => chat),
    )
  );
}

/** Where a new agent for the card is opened. */
export function kbBestWorkspaceFor(
  { title, workspaceId }: Pick<KanbanCard, 'title' | 'workspaceId'>,
  spaces: Pick<Spaces, 'list' | 'activeWsId'>,
): Workspace | undefined {
  const workspaces = spaces.list();
  const own = workspaces.find(({ id }) => id === workspaceId);
  if (own) return own;
  const wanted = _kbTokens(title);
  const share = ({ name }: Workspace) => {
    const tokens = _kbTokens(name);
    return tokens.size > 0 ? sharedBy(tokens, wanted) / tokens.size : 0;
  };
  const [named] = workspaces
    .map((workspace) => ({ workspace, score: share(workspace) }))
    .filter(({ score }) => score >= NAMED_IN_TITLE)
    .sort((one, other) => other.score - one.score);
  return named?.workspace ?? workspaces.find(({ id }) => id === spaces.activeWsId()) ?? workspaces[0];
}

/** The workspace in which a chat lives. `workspaceId` is what its card says. */
export function homeOf(
  { id, folder }: ConversationIndexEntry,
  workspaces: readonly Workspace[],
  workspaceId?: string,
): Workspace | undefined {
  return (
    workspaces.find(({ panels }) => panels.includes(id)) ??
    workspaces.find((workspace) => workspace.id === workspaceId) ??
    workspaces.find((workspace) => folder && workspace.folder === folder)
  );
}
