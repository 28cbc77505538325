// The models of the connected Meta account, asked of a short-lived `muse serve`.
import type { ChildProcess, SpawnOptions } from 'node:child_process';
import type { ModelEntry } from '../../../../accounts/records.ts';
import { within } from '../../../../base/clock.ts';
import { type Fields, recordOf, recordsOf, textOf } from '../../../../base/json.ts';
import type { Services } from '../../../../base/main/services.ts';
import { MiB } from '../../../../base/sizes.ts';
import { waits } from '../../../waits.ts';
import { createEventReader } from '../../event-lines.ts';
import type { Processes } from '../../processes/index.ts';
import { MUSE_ID, museNombre } from './texts.ts';

const UNREAD_MAX = 4 * MiB;

/** Asks for the list. Settles once the child has told it, or cannot any more. */
function askForModels(child: ChildProcess): Promise<unknown> {
  const say = (message: Fields) => child.stdin?.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  return new Promise((resolve) => {
    const reader = createEventReader(
      UNREAD_MAX,
      ({ id, method, error, result }) => {
        // The CLI numbers its own requests, too.
        if (method !== undefined || (id !== 1 && id !== 2)) return;
        if (error || id === 2) return resolve(error ? null : (result ?? null));
        say({ method: 'initialized' });
        say({ id: 2, method: 'model/list', params: {} });
      },
      () => resolve(null),
    );
    child.stdout?.on('data', reader.push);
    child.stderr?.resume();
    child.on('error', () => resolve(null)).on('close', () => resolve(null));
    say({ id: 1, method: 'initialize', params: { clientInfo: { name: 'telvano', version: '1' } } });
  });
}

/** The models that the CLI lists. Null when it refuses or is too slow. Throws when it cannot be started. */
export async function museModelList(
  { clock }: Pick<Services, 'clock'>,
  { spawn, killTree }: Pick<Processes, 'spawn' | 'killTree'>,
  bin: string,
  options: Pick<SpawnOptions, 'cwd' | 'env'>,
): Promise<unknown> {
  const child = spawn(bin, ['serve'], { ...options, detached: true, stdio: ['pipe', 'pipe', 'pipe'] });
  const list = await within(clock, waits.museModels, askForModels(child), null);
  killTree(child);
  return list;
}

export function parseMuseModels(result: unknown): ModelEntry[] {
  const rows = new Map<string, ModelEntry>();
  for (const { modelId, providerId, isDefault } of recordsOf(recordOf(result).models)) {
    const [slug, id] = [textOf(modelId), `meta:${textOf(modelId)}`];
    if (!MUSE_ID.test(slug) || (providerId && providerId !== 'meta') || rows.has(id)) continue;
    rows.set(id, { id, name: museNombre(slug), default: Boolean(isDefault) });
  }
  const list = [...rows.values()];
  if (list[0] && !list.some((row) => row.default)) list[0].default = true;
  return list;
}
