// Skills that other people send. Agents follow them with all of this user's rights, so none is installed without a yes.
import type { Clock } from '../../base/clock.ts';
import { DAY } from '../../base/durations.ts';
import { parseJson, recordOf, textEntries } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { Api } from '../../bridge/api.ts';
import { shortName } from '../../ui/names.ts';
import { heard, oneAtATime } from '../answers.ts';
import type { SkillDelivery } from '../channels.ts';
import { listOf } from '../members.ts';
import { readSkillInbox } from '../received.ts';
import { waits } from '../waits.ts';

/** What one person has sent, and the user has not decided on. */
export interface SkillGifts {
  /** Empty when the service does not say who it is. */
  sender: string;
  skills: SkillDelivery[];
}

export interface SkillInboxPorts {
  api: Pick<Api, 'shareSkillInbox' | 'shareSkillAck' | 'skillsInstall'>;
  clock: Clock;
  storage: KeyValueStorage;
  /** Asks the user whether to install them all. */
  ask(gifts: SkillGifts): Promise<'yes' | 'no' | 'later'>;
  tell(text: string): void;
}

/** How many are remembered of those that the inbox no longer holds. */
const REMEMBERED = 200;

/** What is known of deliveries, by their ids. */
function createMemory(storage: KeyValueStorage, key: string) {
  const known = new Map(textEntries(recordOf(parseJson(readStored(storage, key)))));
  const save = () => writeStored(storage, key, JSON.stringify(Object.fromEntries(known)));
  return {
    has: (id: string) => known.has(id),
    get: (id: string) => known.get(id),
    set(ids: string[], value: string): void {
      for (const id of ids) known.set(id, value);
      save();
    },
    forget(id: string): void {
      if (known.delete(id)) save();
    },
    /** Forgets the oldest. What waits in the inbox stays known, however much it is. */
    trim(waiting: ReadonlySet<string>): void {
      const gone = [...known.keys()].filter((id) => !waiting.has(id)).slice(0, -REMEMBERED);
      for (const id of gone) known.delete(id);
      if (gone.length > 0) save();
    },
  };
}

function bySender(deliveries: SkillDelivery[]): SkillGifts[] {
  const senders = new Set(deliveries.map(({ fromEmail }) => fromEmail));
  return [...senders].map((sender) => ({ sender, skills: deliveries.filter(({ fromEmail }) => fromEmail === sender) }));
}

function skillsOf(names: string[], sender: string): string {
  const all = listOf(names.map((name) => `"${shortName(name)}"`)) + (sender && ` (${sender})`);
  return names.length > 1 ? `las skills ${all}` : `la skill ${all}`;
}

export function createSkillInbox({ api, clock, storage, ask, tell }: SkillInboxPorts): () => Promise<void> {
  /**
   * Deliveries that are done with: the folder of one that was installed, nothing for one that was refused or is of no
   * use. Only the service has to hear of it, again if it forgets.
   */
  const settled = createMemory(storage, 'skillInstalled');
  /**
   * Deliveries that the user has accepted, until the skill is installed: "told" once the user has read that it was not.
   */
  const accepted = createMemory(storage, 'skillAccepted');
  /** Whose skills the user has put off. */
  const postponed = new Set<string>();
  let restsUntil = 0;

  async function install({ sender, skills }: SkillGifts): Promise<void> {
    const [installed, useless, failed]: [string[], string[], string[]] = [[], [], []];
    for (const { id, name, files } of skills) {
      // A page that was reloaded, or another computer with the same data root, may have installed it.
      const answer = await api.skillsInstall(name, files, true);
      if (answer.ok || answer.isUnusable) {
        settled.set([id], answer.ok ? answer.dir : '');
        accepted.forget(id);
        if (answer.ok) installed.push(answer.dir);
        else useless.push(name);
      } else if (accepted.get(id) !== 'told') {
        accepted.set([id], 'told');
        failed.push(name);
      }
    }
    const told = [
      installed.length > 0 && `Te han compartido ${skillsOf(installed, sender)}`,
      useless.length > 0 && `⚠ No es posible instalar ${skillsOf(useless, sender)}: su nombre o sus ficheros no valen.`,
      failed.length > 0 && `⚠ No ha sido posible instalar ${skillsOf(failed, sender)}. Se intentará de nuevo.`,
    ].filter(Boolean);
    if (told.length > 0) tell(told.join(' '));
  }

  async function decide(gifts: SkillGifts): Promise<void> {
    const answer = await ask(gifts);
    const ids = gifts.skills.map(({ id }) => id);
    if (answer === 'no') settled.set(ids, '');
    else if (answer === 'yes') {
      accepted.set(ids, 'yes');
      await install(gifts);
    } else {
      postponed.add(gifts.sender);
      clock.after(DAY, () => postponed.delete(gifts.sender));
    }
  }

  return oneAtATime(async () => {
    if (clock.monotonic() < restsUntil) return;
    const inbox = await heard(api.shareSkillInbox());
    if (!inbox.ok) return;
    const deliveries = readSkillInbox(inbox);
    const ids = new Set(deliveries.map(({ id }) => id));
    for (const memory of [settled, accepted]) memory.trim(ids);
    const open = deliveries.filter(({ id }) => !settled.has(id));
    for (const gifts of bySender(open.filter(({ id }) => accepted.has(id)))) await install(gifts);
    const undecided = bySender(open.filter(({ id }) => !settled.has(id) && !accepted.has(id)));
    const next = undecided.find(({ sender }) => !postponed.has(sender));
    if (next) await decide(next);
    // Each look brings the files of all that are left, and whoever was refused asks again soon enough.
    if (open.some(({ id }) => !settled.get(id))) restsUntil = clock.monotonic() + waits.skillsLeft;
    for (const { id } of deliveries) if (settled.has(id)) await heard(api.shareSkillAck(id));
  });
}
