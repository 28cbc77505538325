// Which processes have worked for each chat. What one of them ordered on the Mac may still run when it is long gone.
import { join } from 'node:path';
import { isPartOf } from '../../../../agents/main/running-turns.ts';
import { messageOf } from '../../../../base/answer.ts';
import { DAY } from '../../../../base/durations.ts';
import { numberOf, recordOf, recordsOf, textOf } from '../../../../base/json.ts';
import { readJsonBounded } from '../../../../base/main/read.ts';
import type { Services } from '../../../../base/main/services.ts';
import { MiB } from '../../../../base/sizes.ts';
import { backgroundWriter } from './background-file.ts';
import { isSame, type Owner, ownerFrom } from './owner.ts';

interface Dated {
  at: number;
}

interface Known {
  chats: Map<string, (Owner & Dated)[]>;
  /** The chat of each request, in the order in which they came. */
  requests: Map<string, { c: string } & Dated>;
}

export interface Lineage {
  macRecuerda(reqId: string, convId: string): void;
  /** Notes who works for the chat of a run. Does nothing when nobody knows that chat. */
  note(key: string, owners: Owner[]): void;
  /** All that ran in the last day for the chat of this request. */
  ownersFor(reqId: string): Owner[];
  /**
   * Makes the file if it is missing: the Mac's tools offer commands only while it tells that somebody will end them.
   */
  offer(): void;
}

const FILE_MAX = 64 * MiB;
/** The requests' place among the chats. No chat has such an id. */
const REQUESTS = '#req';
/** How many requests stay known however old they are: a turn may take longer than a day. */
const REQUESTS_KEPT = 2000;

export function createLineage(services: Pick<Services, 'clock' | 'fs' | 'platform'>, folder: string): Lineage {
  const { clock, fs } = services;
  const file = join(folder, 'mac-linaje.json');
  const write = backgroundWriter(services, file, content, tellOnce);
  let isTold = false;
  let loaded: Known | undefined;

  const isRecent = ({ at }: Dated) => clock.now() - at < DAY;

  /** Logs the first failure alone: every run writes, and most failures last. */
  function tellOnce(failure: unknown): void {
    if (!isTold) console.error('[motor] no se pudo apuntar qué agentes trabajan en el Mac:', messageOf(failure));
    isTold = true;
  }

  function load(): Known {
    const { [REQUESTS]: requests, ...chats } = recordOf(readJsonBounded(fs, file, FILE_MAX));
    return {
      chats: new Map(
        Object.entries(chats).map(([convId, runs]) => [
          convId,
          recordsOf(runs).map((run) => ({ ...ownerFrom(run), at: numberOf(run.at) })),
        ]),
      ),
      requests: new Map(
        Object.entries(recordOf(requests)).map(([reqId, request]) => {
          const { c, at } = recordOf(request);
          return [reqId, { c: textOf(c), at: numberOf(at) }];
        }),
      ),
    };
  }

  function known(): Known {
    loaded ??= load();
    return loaded;
  }

  function content(): object {
    const { chats, requests } = known();
    for (const [convId, runs] of chats) {
      const recent = runs.filter(isRecent);
      if (recent.length > 0) chats.set(convId, recent);
      else chats.delete(convId);
    }
    const recent = [...requests].filter(([, request]) => isRecent(request));
    return Object.fromEntries([...chats, ...(recent.length > 0 ? [[REQUESTS, Object.fromEntries(recent)]] : [])]);
  }

  /** The chat for which a run works. Sub-turns run under ids of their own. */
  function macConvDe(key: string): string | undefined {
    const { requests } = known();
    const reqId = requests.has(key) ? key : [...requests.keys()].find((id) => isPartOf(key, id));
    return reqId && requests.get(reqId)?.c;
  }

  return {
    macRecuerda(reqId, convId) {
      const { requests } = known();
      requests.delete(reqId);
      requests.set(reqId, { c: convId, at: clock.now() });
      for (const [id, request] of requests) {
        if (requests.size <= REQUESTS_KEPT || isRecent(request)) break;
        requests.delete(id);
      }
      write();
    },
    note(key, owners) {
      const convId = owners.length > 0 && macConvDe(key);
      if (!convId) return;
      const { chats } = known();
      const runs = chats.get(convId) ?? [];
      const added = owners.filter((owner) => !runs.some((run) => isSame(run, owner)));
      if (added.length === 0) return;
      chats.set(convId, [...runs, ...added.map((owner) => ({ ...owner, at: clock.now() }))]);
      write();
    },
    ownersFor: (reqId) =>
      known()
        .chats.get(macConvDe(reqId) ?? '')
        ?.filter(isRecent) ?? [],
    offer() {
      if (!fs.existsSync(file)) write();
    },
  };
}
