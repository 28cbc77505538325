// Makes the ticked rows into chats in new workspaces. What an import has made stays, however it ends.
import { attemptAsync } from '../../../base/answer.ts';
import { timedId } from '../../../base/ids.ts';
import { type BusyHold, holdBusy, showToast, t } from '../../../ui/page/index.ts';
import type { PickedFolder } from '../../../workspaces/channels.ts';
import { isInsideZuvRoot } from '../../../workspaces/folders.ts';
import type { Companions } from '../../../workspaces/newcomers/records.ts';
import {
  CHOOSE_INSIDE_ROOT,
  linkWorkspaceFolders,
  openWorkspace,
  workspaceFor,
} from '../../../workspaces/page/index.ts';
import { type Batch, counted, READING_CHATS, type Source } from '../../transfer/sources.ts';
import { waits } from '../../waits.ts';
import { showInHistory } from '../actions/history.ts';
import { saveConversations } from '../panels/chat-index.ts';
import { guarded } from '../panels/failures.ts';
import { outside } from '../panels/outside.ts';
import { alone } from './one-at-a-time.ts';
import { storeChat } from './store-chat.ts';

export interface Choice {
  source: Source;
  ids: string[];
}

interface Run {
  prefix: string;
  busy: BusyHold;
  startedAt: number;
  cancelled: boolean;
  failed: boolean;
  /** The ids of the chats that the store took. */
  imported: Set<string>;
  /** The number of chats that it did not take. */
  refused: number;
  /** The names of the workspaces into which chats went, by their ids. */
  workspaces: Map<string, string>;
  /** What has gone wrong. It is said when it happens and again at the end, where the closing toast would wipe it. */
  warnings: Set<string>;
}

const NOT_ON_DISK = '⚠ Aún no he podido escribirlos en el disco — seguiré intentándolo.';

function say(run: Run, text: string): void {
  if (!run.cancelled) run.busy.setText(text);
}

function warn(run: Run, text: string): void {
  run.warnings.add(text);
  showToast(text, waits.refusalNotice);
}

/** The number of projects that are being copied to their workspaces. */
let copies = 0;

/** Has the question about a new workspace wait for what is still being copied there: it asks about all at once. */
export const comingAlong: Companions = {
  describe: () => (copies > 0 ? undefined : []),
  refuse: async () => true,
};

async function furnish(run: Run, cwd: string, { path, name }: PickedFolder): Promise<void> {
  if (cwd && cwd !== path) {
    copies++;
    const copied = await attemptAsync(() => outside.api.importAssets(cwd, path));
    copies--;
    if (!copied?.ok) warn(run, `⚠ No he podido copiar el prompt y las skills a «${name}».`);
  }
  linkWorkspaceFolders();
}

/**
 * Stores the chats of a batch, and makes their workspace with the first one: after a quit halfway, no history would
 * list chats that have none.
 */
async function fillWorkspace(run: Run, source: Source, { chats, cwd }: Batch, folder: PickedFolder): Promise<void> {
  let isMade = false;
  function makeOnce(): void {
    if (isMade) return;
    isMade = true;
    const { id, name } = workspaceFor(folder);
    run.workspaces.set(id, name);
    void furnish(run, cwd, folder);
  }
  // One after the other, so that the page has its turn between two, and no more than one is in transit.
  for (const [index, chat] of chats.entries()) {
    if (chat.messages.length === 0) continue;
    const id = `${timedId(outside.clock, 'c', 6)}${source.idMark}${index}`;
    const placing = { id, folder: folder.path, prefix: run.prefix, otherwiseAt: run.startedAt - run.imported.size };
    if (await storeChat(chat, placing)) {
      run.imported.add(id);
      makeOnce();
    } else {
      run.refused++;
    }
  }
}

async function importBatch(run: Run, source: Source, batch: Batch, root: string | null): Promise<void> {
  if (batch.chats.every(({ messages }) => messages.length === 0)) {
    return warn(run, `«${batch.question.newFolder}» no tiene mensajes que importar.`);
  }
  say(run, batch.choosingText);
  const folder = await outside.api.pickFolder(root || batch.cwd || undefined, batch.question);
  if (!folder) return;
  if (root && !isInsideZuvRoot(folder.path, root)) return warn(run, source.outsideRootText ?? CHOOSE_INSIDE_ROOT);
  say(run, batch.importingText);
  await fillWorkspace(run, source, batch, folder);
}

async function importAll(run: Run, choices: Choice[]): Promise<void> {
  const { root } = await outside.api.zuvRoot();
  for (const { source, ids } of choices) {
    if (run.cancelled) return;
    say(run, source.readingText);
    for (const batch of await source.read(outside.api, ids)) {
      if (run.cancelled && source.stopsBeforeEachBatch) return;
      await importBatch(run, source, batch, root);
    }
  }
}

/** Waits until the chats are on disk: a plain save answers from memory, that of the index after the write. */
async function confirmOnDisk(run: Run): Promise<void> {
  if (run.refused > 0) run.warnings.add(`⚠ No he podido guardar ${counted(run.refused, 'chat')}.`);
  if (run.imported.size + run.refused === 0) return;
  if (!(await saveConversations()).ok && run.imported.size > 0) run.warnings.add(NOT_ON_DISK);
}

/** Tells into which workspaces the chats went, if there are several: only those of the last one are in view. */
function placesText(workspaces: Run['workspaces']): string[] {
  if (workspaces.size < 2) return [];
  const names = Array.from(workspaces.values(), (name) => `«${name}»`);
  return [`Están en ${new Intl.ListFormat('es').format(names)}.`];
}

function countText(count: number): string {
  if (count === 0) return 'No se ha importado ningún chat.';
  return count === 1 ? '1 chat importado' : `${count} ${t('importedToast')}`;
}

function endingOf({ failed, cancelled, imported, workspaces }: Run): string[] {
  if (failed) return ['Import failed'];
  if (cancelled) return ['Import cancelled.'];
  return [countText(imported.size), ...placesText(workspaces)];
}

function showImported({ imported, workspaces }: Run): void {
  const last = [...workspaces.keys()].at(-1);
  if (!last) return;
  openWorkspace(last);
  if (imported.size > 0) showInHistory(imported);
}

async function runAlone(choices: Choice[], prefix: string): Promise<void> {
  const busy = holdBusy(READING_CHATS, () => {
    say(run, 'Cancelling…');
    run.cancelled = true;
  });
  const run: Run = {
    prefix,
    busy,
    startedAt: outside.clock.now(),
    cancelled: false,
    failed: false,
    imported: new Set(),
    refused: 0,
    workspaces: new Map(),
    warnings: new Set(),
  };
  try {
    await importAll(run, choices);
  } catch (failure) {
    console.error('[ZUV] import failed:', failure);
    run.failed = true;
  }
  await confirmOnDisk(run);
  busy.release();
  guarded(() => showImported(run));
  showToast([...endingOf(run), ...run.warnings].join('\n'), waits.transferNotice);
}

export const runImport = (choices: Choice[], prefix: string) => alone('import', () => runAlone(choices, prefix));
