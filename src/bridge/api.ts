/*
 * Builds the frozen object through which the page talks to the main process. Each entry of the
 * member table becomes a function that picks its arguments and sends them by the transport method
 * of its kind. The transport is wrapped first, so that calls made through the table can be
 * followed as effects.
 */
import type { Clock } from '../base/clock.ts';
import type { PageTransport } from '../shell/index.ts';
import type { ArgsOf, Sends } from './channels.ts';
import { type Effects, trackEffects } from './effects.ts';
import type { FunctionOf, Member } from './member.ts';
import { MEMBERS } from './members.ts';
import { WEB_WORKER_SWITCH, type WorkerMembers, workerMembers } from './worker.ts';

type TableMembers = { readonly [Name in keyof typeof MEMBERS]: FunctionOf<(typeof MEMBERS)[Name]> };

/** The only surface between the page and the main process. */
export interface Api extends TableMembers, WorkerMembers, Effects {
  /** Answers an approval question. Each has a reply channel of its own. */
  runDecision(id: string, ...decision: ArgsOf<Sends[`run:decision:${string}`]>): void;
}

/**
 * Counted from 0 among the arguments of `send`.
 */
const MODEL_PINNED = 11;

/**
 * A number passes that many leading arguments. A list of names packs them into one object:
 * `project` and `name` with 'p' and 'n' give { project: 'p', name: 'n' }. Without `passes` nothing
 * is sent along.
 */
function messageArgs({ passes = 0 }: Member, args: unknown[]): unknown[] {
  if (typeof passes === 'number') return args.slice(0, passes);
  return [Object.fromEntries(passes.map((field, index) => [field, args[index]]))];
}

function functionOf(member: Member, transport: PageTransport): (...args: never[]) => unknown {
  const { channel, fallback } = member;
  switch (member.kind) {
    case 'invoke':
      return (...args) => transport.invoke(channel, messageArgs(member, args));
    case 'send':
      return (...args) => transport.send(channel, messageArgs(member, args));
    case 'event':
      return (callback: (value: unknown) => void) => transport.listen(channel, callback);
    case 'sync':
      return (...args) => {
        try {
          return transport.call(channel, messageArgs(member, args));
        } catch (failure) {
          // Only blocking calls have a fallback; a failed `invoke` reaches the caller as a
          // rejection.
          if (fallback) return fallback(failure);
          throw failure;
        }
      };
  }
}

export function createApi(line: PageTransport, clock: Clock): Api {
  const webMode = line.arguments.includes(WEB_WORKER_SWITCH);
  const { transport, effects } = trackEffects(line, clock, webMode);
  const entries = Object.entries<Member>(MEMBERS).map(([name, member]) => [name, functionOf(member, transport)]);
  const table = Object.fromEntries(entries) as TableMembers;
  // Later entries win, so the members written out here must stay below `...table`.
  const api: Api = {
    ...table,
    ...effects,
    ...workerMembers(transport, webMode),
    send(...args) {
      // Writing to this index also lengthens a short list.
      args[MODEL_PINNED] = Boolean(args[MODEL_PINNED]);
      return table.send(...args);
    },
    subscriptionsSetEnabled: (enabled) => table.subscriptionsSetEnabled(Boolean(enabled)),
    runDecision: (id, decision) => transport.send(`run:decision:${id}`, [decision]),
  };
  return Object.freeze(api);
}
