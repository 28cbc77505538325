// An export copy that becomes the data root. Its stores and the page's state in it still name the root that was
// exported, which may be on this computer too: nothing may go on working there.
import { attempt } from '../../../base/answer.ts';
import { isRecord, parseJson, textEntries } from '../../../base/json.ts';
import { readFileBufStrict, readHeadUtf8, readJsonBounded } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { createRebase, type Rebase } from '../../../base/rebase.ts';
import { KiB, MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ExportedState } from '../../channels.ts';
import { rebaseChatsFrom, rebaseStores } from '../moves.ts';
import { dataRoot, type RootPorts } from '../root.ts';
import { exportedStateFile, keptStateFile } from '../root-id.ts';

export const STATE_CAP = 64 * MiB;

const HEAD = 64 * KiB;

type Exported = Pick<ExportedState, 'root' | 'at'>;

/** Reads the first two fields of an export copy's state. Every start asks, and what follows them may be megabytes. */
function headOf(fs: FileSystem, root: string): Exported | undefined {
  const head = readHeadUtf8(fs, exportedStateFile(root), HEAD, { keepPartialLine: true });
  const [, path = '', at] = /^\{"root":("(?:[^"\\]|\\.)*"),"at":(\d+)/.exec(head) ?? [];
  const exported = parseJson(path);
  return typeof exported === 'string' ? { root: exported, at: Number(at) } : undefined;
}

const rebased = (state: unknown, rebase: Rebase) =>
  Object.fromEntries(isRecord(state) ? textEntries(state).map(([key, text]) => [key, rebase(text)]) : []);

function rebaseState({ profile, services: { fs } }: MainContext, { root: from, at }: Exported, root: string): void {
  const file = exportedStateFile(root);
  const stored = readJsonBounded(fs, file, STATE_CAP);
  const rebase = createRebase(from, root);
  if (!isRecord(stored) || !rebase) return;
  // It may have been opened before, and have moved while another root was in use.
  const kept = keptStateFile(profile, String(at));
  const bytes = readFileBufStrict(fs, kept, STATE_CAP);
  if (bytes) writeFileWhole(fs, kept, JSON.stringify(rebased(parseJson(bytes.toString('utf8')), rebase)), PRIVATE);
  writeFileWhole(fs, file, JSON.stringify({ ...stored, root, state: rebased(stored.state, rebase) }), PRIVATE);
}

/**
 * Settles an export copy that lies elsewhere now, before the page reads anything. The state is written last: until it
 * names this root, the next start does it again.
 */
export async function settleExportCopy(context: MainContext, ports: Pick<RootPorts, 'rebasa'>): Promise<void> {
  const { fs } = context.services;
  const root = dataRoot.zuvRootPath ?? '';
  const exported = headOf(fs, root);
  dataRoot.exportedAt = exported?.at;
  if (!exported || exported.root === root) return;
  // The stores of a copy that was opened before and has moved since follow as those of any other root.
  if (!dataRoot.zuvRootMovedFrom) {
    rebaseChatsFrom(context, exported.root);
    if (!(await rebaseStores(context, ports, exported.root, { isCopy: true }))) {
      // For this run the page brings the paths along, as after a move.
      dataRoot.zuvRootMovedFrom = exported.root;
      return;
    }
  }
  attempt(() => rebaseState(context, exported, root));
}
