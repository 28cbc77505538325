// The page's channels to a turn: send it, stop it, tell how its reply was stored, and find it again.
import { activeReqs, killRunsOf, markStopped, procRegistry } from '../../../agents/main/running-turns.ts';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { recordOf, textOf } from '../../../base/json.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { TurnFolders } from '../../../workspaces/main/ports.ts';
import { traceResume } from '../resume-trace.ts';
import { createLeftTurns, type LeftTurns } from './left-turns.ts';
import { createLiveRequests } from './live-requests.ts';
import type { EntryPorts } from './ports.ts';
import { withAllMessages } from './request.ts';
import { createSend } from './send.ts';
import { createTurnNotes } from './turn-notes.ts';

export type { EntryPorts, MacConnector } from './ports.ts';

const PAGE_GONE = 'la ventana empezó de nuevo';

export interface Entry {
  register(): void;
  /** The folders in which turns work, for the purge of a workspace. */
  turnFolders: TurnFolders;
  endDeleted: LeftTurns['endDeleted'];
}

export function createEntry(context: MainContext, ports: EntryPorts): Entry {
  const { services, shell, registry } = context;
  const live = createLiveRequests(services.clock);
  let quitting = false;

  function abort(reqId: string, reason: string): void {
    if (!reqId) return;
    markStopped(services.clock, reqId, reason);
    // Only a process that still lives can be asked who it is.
    const owners = attempt(() => ports.mac.isOwnersStop(reason)) && (attempt(() => ports.mac.macDuenos(reqId)) ?? []);
    killRunsOf(reqId);
    if (owners) void attemptAsync(() => ports.mac.macCancela(owners, reqId));
  }

  const left = createLeftTurns({
    clock: services.clock,
    notes: createTurnNotes(context),
    isDead: ports.isDead,
    isQuitting: () => quitting,
    abort,
    forgetSession: ports.continuation.forgetSession,
  });

  /** Ends what earlier pages have begun for their passes. A new one would begin the same beside it. */
  function endLeftAlone(): void {
    const gates = [...procRegistry.keys()].filter((key) => key.startsWith('loopgate'));
    for (const reqId of [...live.ofPage(), ...gates]) abort(reqId, PAGE_GONE);
  }

  function replyStored(receipt: unknown): void {
    const fields = recordOf(receipt);
    const [convId, sha, reqId] = [textOf(fields.convId), textOf(fields.sha), textOf(fields.reqId)];
    const thread = ports.continuation.codexThreads.get(convId);
    const awaiting = thread?.awaitingReply;
    traceResume(context, {
      ev: 'reply-stored',
      convId,
      hasEntry: !!thread,
      awaiting,
      reqId,
      match: awaiting === reqId,
    });
    ports.continuation.replyStored({ convId, sha, reqId });
  }

  return {
    register() {
      shell.lifecycle.beforeQuit(() => {
        quitting = true;
        // A turn that is between two steps has no run to kill, and would launch its next one while the page saves.
        for (const reqId of activeReqs.keys()) markStopped(services.clock, reqId);
      });
      // The last wrapper is the first to see a request: whatever guards the channel finds all messages in it.
      registry.wrap('chat:send', (send) => withAllMessages(send, ports.messagesSince));
      registry.handle('chat:send', createSend(context, ports, { live, left, isQuitting: () => quitting }));
      registry.on('chat:abort', (reqId, reason) => abort(textOf(reqId), textOf(reason)));
      registry.handle('chat:reply-stored', (receipt) => {
        attempt(() => replyStored(receipt));
        return { ok: true };
      });
      registry.handle('chat:left', () => {
        endLeftAlone();
        return left.list();
      });
      registry.handle('chat:answer', (reqId) => left.answerOf(textOf(reqId)));
      registry.on('chat:stored', (reqId) => left.forget(textOf(reqId)));
    },
    turnFolders: { folders: () => live.folders, isLive: (reqId) => activeReqs.has(reqId), abort },
    endDeleted: left.endDeleted,
  };
}
