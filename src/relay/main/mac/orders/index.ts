// What agents have ordered on the owner's Mac goes on without them. When the user stops a chat, it has to end, too.
import { isPartOf, observeRuns, procRegistry } from '../../../../agents/main/running-turns.ts';
import { attempt } from '../../../../base/answer.ts';
import type { Services } from '../../../../base/main/services.ts';
import { STOPS_OF_USER } from '../../../../chat/endings.ts';
import type { MacConnector } from '../../../../turns/main/entry/index.ts';
import { createLineage } from './lineage.ts';
import { createOutbox } from './outbox.ts';
import { isOwner, type Owner, ownersOf } from './owner.ts';

export interface Orders extends MacConnector<Owner> {
  macApunta(key: string, pid: number): void;
  start(): void;
}

/** The user's own stops. After any other, the turn may be tried again, and goes on with what it has ordered. */
const MAC_PARA_DUENO: ReadonlySet<string | null> = new Set([
  ...STOPS_OF_USER,
  'you stopped it',
  'you stopped the Kanban card',
  'you moved the card out of «In progress»',
  'the agent was closed',
  'se eliminó el chat',
  'the chat was deleted',
  // A stop that is delivered late.
  'parada pendiente',
]);

const FIRST_RESEND_MS = 5_000;
/** When to look for the program behind a launcher: on a busy server it may start late. */
const LAUNCH_LOOKS = [2_000, 20_000];

export function createOrders(services: Services): Orders {
  const { clock, fs, machine, platform } = services;
  const folder = machine.ownersMac.orders;
  const lineage = createLineage(services, folder);
  const outbox = createOutbox(services, folder);
  /** Whether agents can order anything: a computer without a connector has no such folder. */
  let isOn = false;

  function macApunta(key: string, pid: number | undefined): void {
    if (!isOn || !pid) return;
    const note = () => lineage.note(key, ownersOf(services, pid));
    note();
    for (const wait of LAUNCH_LOOKS) clock.after(wait, note);
  }

  return {
    start() {
      isOn = platform === 'linux' && (attempt(() => fs.statSync(folder).isDirectory()) ?? false);
      if (!isOn) return;
      lineage.offer();
      observeRuns((key, { proc }) => macApunta(key, proc?.pid));
      clock.after(FIRST_RESEND_MS, outbox.macReenvia);
    },
    macRecuerda(reqId, convId) {
      if (isOn) lineage.macRecuerda(reqId, convId);
    },
    macApunta,
    isOwnersStop: (reason) => isOn && MAC_PARA_DUENO.has(reason),
    macDuenos: (reqId) =>
      [...procRegistry].flatMap(([key, { proc }]) => (isPartOf(key, reqId) ? ownersOf(services, proc?.pid) : [])),
    macCancela(live, reqId) {
      const owners = [...live, ...lineage.ownersFor(reqId)].filter(isOwner);
      const each = new Map(owners.map((owner) => [[owner.boot, owner.pid, owner.start].join(), owner]));
      outbox.cancel([...each.values()]);
    },
  };
}
