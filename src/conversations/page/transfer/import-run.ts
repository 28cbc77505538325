// From the ticked rows to chats in new workspaces. What an import has made stays, however it ends.
import { attemptAsync } from '../../../base/answer.ts';
import { timedId } from '../../../base/ids.ts';
import { type BusyHold, holdBusy, showToast, t } from '../../../ui/page/index.ts';
import type { PickedFolder } from '../../../workspaces/channels.ts';
import {
  addWorkspace,
  CHOOSE_INSIDE_ROOT,
  isInsideZuvRoot,
  linkWorkspaceFolders,
  openWorkspace,
} from '../../../workspaces/page/index.ts';
import { type Batch, counted, READING_CHATS, type Source } from '../../transfer/sources.ts';
import { waits } from '../../waits.ts';
import { saveConversations } from '../chat-index.ts';
import { outside } from '../outside.ts';
import { guarded } from '../record/failures.ts';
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
  imported: number;
  /** Chats that the store did not take. */
  refused: number;
  lastWsId?: string;
  /** Said when they happen and again at the end, where the closing toast would wipe them. */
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

/** The link comes last: it gives a folder without a prompt a new one, which would keep the project's own out. */
async function furnish(run: Run, cwd: string, { path, name }: PickedFolder): Promise<void> {
  if (cwd && cwd !== path && !(await attemptAsync(() => outside.api.importAssets(cwd, path)))?.ok) {
    warn(run, `⚠ No he podido copiar el prompt y las skills a «${name}».`);
  }
  linkWorkspaceFolders();
}

/** The workspace comes with its first chat: after a quit halfway, no history would list chats that have none. */
async function fillWorkspace(run: Run, source: Source, { chats, cwd }: Batch, folder: PickedFolder): Promise<void> {
  const refusedBefore = run.refused;
  let isMade = false;
  function makeOnce(): void {
    if (isMade) return;
    isMade = true;
    run.lastWsId = addWorkspace(folder).id;
    void furnish(run, cwd, folder);
  }
  // One after the other, so that the page has its turn between two, and no more than one is in transit.
  for (const [index, chat] of chats.entries()) {
    if (chat.messages.length === 0) continue;
    const id = `${timedId(outside.clock, 'c', 6)}${source.idMark}${index}`;
    const placing = { id, folder: folder.path, prefix: run.prefix, otherwiseAt: run.startedAt - run.imported };
    if (await storeChat(chat, placing)) {
      run.imported++;
      makeOnce();
    } else {
      run.refused++;
    }
  }
  if (run.refused === refusedBefore) makeOnce();
}

async function importBatch(run: Run, source: Source, batch: Batch, root: string | null): Promise<void> {
  say(run, batch.choosingText);
  const folder = await outside.api.pickFolder(root || batch.cwd || undefined);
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

/** A plain save answers from memory; the index's answers after the write. */
async function confirmOnDisk(run: Run): Promise<void> {
  if (run.refused > 0) run.warnings.add(`⚠ No he podido guardar ${counted(run.refused, 'chat')}.`);
  if (run.imported + run.refused === 0) return;
  if (!(await saveConversations()).ok && run.imported > 0) run.warnings.add(NOT_ON_DISK);
}

function closingText({ failed, cancelled, imported, warnings }: Run): string {
  const ending = cancelled ? 'Import cancelled.' : `${imported} ${t('importedToast')}`;
  return [failed ? 'Import failed' : ending, ...warnings].join('\n');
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
    imported: 0,
    refused: 0,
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
  guarded(() => run.lastWsId && openWorkspace(run.lastWsId));
  showToast(closingText(run), waits.transferNotice);
}

export const runImport = (choices: Choice[], prefix: string) => alone('import', () => runAlone(choices, prefix));
