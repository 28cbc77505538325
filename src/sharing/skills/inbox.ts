// Skills that other people send. Agents follow them with all of this user's rights, so none is installed without a yes.
import type { Clock } from '../../base/clock.ts';
import { parseJson, recordOf, textEntries } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { Api } from '../../bridge/api.ts';
import { shortName } from '../../ui/names.ts';
import { heard, oneAtATime } from '../answers.ts';
import type { SkillDelivery } from '../channels.ts';
import { readSkillInbox } from '../received.ts';
import { waits } from '../waits.ts';

export interface SkillInboxPorts {
  api: Pick<Api, 'shareSkillInbox' | 'shareSkillAck' | 'skillsInstall'>;
  clock: Clock;
  storage: KeyValueStorage;
  /** Asks the user whether to install it. */
  ask(delivery: SkillDelivery): Promise<'yes' | 'no' | 'later'>;
  tell(text: string): void;
}

const REMEMBERED = 200;

/** What is known of the latest deliveries, by their ids. */
function createMemory(storage: KeyValueStorage, key: string) {
  const known = new Map(textEntries(recordOf(parseJson(readStored(storage, key)))));
  const save = () => writeStored(storage, key, JSON.stringify(Object.fromEntries(known)));
  return {
    get: (id: string) => known.get(id),
    set(id: string, value: string): void {
      known.set(id, value);
      for (const oldest of [...known.keys()].slice(0, -REMEMBERED)) known.delete(oldest);
      save();
    },
    forget(id: string): void {
      if (known.delete(id)) save();
    },
  };
}

const skillOf = (name: string, { fromEmail }: SkillDelivery) =>
  `la skill "${shortName(name)}"${fromEmail && ` (${fromEmail})`}`;

export function createSkillInbox({ api, clock, storage, ask, tell }: SkillInboxPorts): () => Promise<void> {
  /**
   * Deliveries that are done with: the folder of one that was installed, nothing for one that was refused. Only the
   * service has to hear of it, again if it forgets.
   */
  const settled = createMemory(storage, 'skillInstalled');
  /**
   * Deliveries that the user has accepted, until the skill is installed: "told" once the user has read that it was not.
   */
  const accepted = createMemory(storage, 'skillAccepted');
  const postponed = new Set<string>();
  let restsUntil = 0;

  async function install(delivery: SkillDelivery): Promise<boolean> {
    const { id, name, files } = delivery;
    const earlier = accepted.get(id);
    if (earlier === undefined) accepted.set(id, 'yes');
    const answer = await api.skillsInstall(name, files, earlier !== undefined);
    if (answer.ok) {
      settled.set(id, answer.dir);
      accepted.forget(id);
      tell(`Te han compartido ${skillOf(answer.dir, delivery)}`);
    } else if (earlier !== 'told') {
      accepted.set(id, 'told');
      tell(`⚠ No se ha podido instalar ${skillOf(name, delivery)}. Se intentará de nuevo.`);
    }
    return answer.ok;
  }

  /** Deals with a delivery. False while it is to stay in the inbox. */
  async function settle(delivery: SkillDelivery): Promise<boolean> {
    const { id } = delivery;
    if (settled.get(id) !== undefined) return true;
    if (postponed.has(id)) return false;
    const answer = accepted.get(id) === undefined ? await ask(delivery) : 'yes';
    if (answer === 'yes') return install(delivery);
    if (answer === 'no') settled.set(id, '');
    else postponed.add(id);
    return answer === 'no';
  }

  return oneAtATime(async () => {
    if (clock.monotonic() < restsUntil) return;
    const inbox = await heard(api.shareSkillInbox());
    if (!inbox.ok) return;
    for (const delivery of readSkillInbox(inbox)) {
      // Each look brings the files of all that are left.
      if (!(await settle(delivery))) restsUntil = clock.monotonic() + waits.skillsLeft;
      else await heard(api.shareSkillAck(delivery.id));
    }
  });
}
