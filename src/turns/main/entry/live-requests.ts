// Which requests are being answered. Two may share an id, or the root of their ids, and end in any order.
import { _reqsPrioritarios, activeReqs } from '../../../agents/main/running-turns.ts';
import { raizDe } from '../../../agents/request-ids.ts';
import type { Clock } from '../../../base/clock.ts';

const FOLDERS_MAX = 2000;
const FOLDERS_KEPT = 1000;

export interface LiveRequest {
  reqId: string;
  cwd: string | undefined;
  /** A person is waiting for it. */
  priority: boolean;
  /** No later page asks for it again. */
  endsWithPage: boolean;
}

export interface LiveRequests {
  enter(request: LiveRequest): void;
  leave(request: LiveRequest): void;
  /** Whether any request of the turn that this id belongs to is alive. */
  hasTurn(reqId: string): boolean;
  /** What ends with the page that has begun it. */
  ofPage(): string[];
  /** Request id to working folder, also of recent requests that have ended. */
  readonly folders: ReadonlyMap<string, string>;
}

export function createLiveRequests(clock: Clock): LiveRequests {
  const live = new Set<LiveRequest>();
  const _cwdDeReq = new Map<string, string>();

  function pruneFolders(): void {
    for (const reqId of _cwdDeReq.keys()) {
      if (_cwdDeReq.size <= FOLDERS_KEPT) return;
      if (!activeReqs.has(reqId)) _cwdDeReq.delete(reqId);
    }
  }

  return {
    folders: _cwdDeReq,
    enter(request) {
      const { reqId, cwd, priority } = request;
      live.add(request);
      if (!activeReqs.has(reqId)) activeReqs.set(reqId, clock.now());
      if (priority) _reqsPrioritarios.add(reqId);
      if (cwd) _cwdDeReq.set(reqId, cwd);
      if (_cwdDeReq.size > FOLDERS_MAX) pruneFolders();
    },
    leave(request) {
      live.delete(request);
      const twins = [...live].filter(({ reqId }) => reqId === request.reqId);
      if (twins.length === 0) activeReqs.delete(request.reqId);
      if (!twins.some(({ priority }) => priority)) _reqsPrioritarios.delete(request.reqId);
    },
    ofPage: () => [...live].filter((one) => one.endsWithPage).map(({ reqId }) => reqId),
    hasTurn: (id) => [...live].some(({ reqId }) => raizDe(reqId) === raizDe(id)),
  };
}
