// The bot's relay. It hears this installation only with a proof by a key that was published to the service.
import { messageOf } from '../../base/answer.ts';
import { MiB } from '../../base/sizes.ts';
import type { ShareAnswer } from '../../vault/main/ports.ts';
import { signInFailure } from '../../vault/share-failures.ts';
import { waits } from '../waits.ts';
import type { TelegramPorts } from './ports.ts';

const MOST_BYTES = MiB;

export type Relay = ReturnType<typeof createRelay>;

/** Makes the way to the relay. `service` is the name of the service for sharing. */
export function createRelay({ share, keys }: TelegramPorts, service: string) {
  let published: Promise<boolean> | undefined;
  let fault = '';
  /**
   * The proof of the last question. Each poll is about the same, and a new one would read and sign again every few
   * seconds.
   */
  let proven: { about: string; proof: object } | undefined;

  function noteFault({ error }: ShareAnswer): void {
    fault = error === 'http_401' ? signInFailure(service) : '';
  }

  async function publish(): Promise<boolean> {
    try {
      const answer = await keys.vaultKeyPublish();
      noteFault(answer);
      return answer.ok;
    } catch (failure) {
      fault = messageOf(failure);
      return false;
    }
  }

  /** Publishes this installation's key. Once in a run is enough, until the relay no longer knows the key. */
  async function tgEnsureDevice(): Promise<boolean> {
    published ??= publish();
    const isPublished = await published;
    if (!isPublished) published = undefined;
    return isPublished;
  }

  const ask = (route: string, body: object, timeoutMs: number): Promise<ShareAnswer> =>
    share.shareCall(`/share/telegram-${route}`, body, MOST_BYTES, timeoutMs);

  async function prove(purpose: 'poll' | 'ack', subject: string, body: object): Promise<ShareAnswer> {
    if (!(await tgEnsureDevice())) return { ok: false, error: 'device_key_unavailable' };
    const about = `${purpose} ${subject}`;
    if (proven?.about !== about) proven = { about, proof: keys.deviceProof(purpose, subject) };
    const answer = await ask(purpose, { ...body, ...proven.proof }, waits.relayPoll);
    noteFault(answer);
    if (!answer.ok) proven = undefined;
    if (answer.error === 'bad_device_proof') published = undefined;
    return answer;
  }

  return {
    ask,
    /** Asks for the chats that are linked to the key of this hash, and what they wrote. */
    poll: (apiHash: string) => prove('poll', apiHash, { apiHash }),
    /** Confirms a message, which the relay then lists no more. */
    acknowledge: (updateId: number) => prove('ack', String(updateId), { updateId }),
    /** Why the relay does not hear this installation until the user mends it; empty when it does. */
    fault: () => fault,
  };
}
