// What one pass, or one creation, asks of the service for sharing. It stops at the first request without an answer: each
// takes minutes to give up.
import { accountId } from '../../shares/places.ts';
import { keysIn } from '../../shares/received.ts';
import type { PublishedVaultKey } from '../../shares/records.ts';
import type { ShareAnswer, ShareService } from '../ports.ts';

const NO_ANSWER = 'http_0';
/** The error when the service no longer accepts this user's account. */
const NOT_SIGNED_IN = 'http_401';

/** Thrown when the service said nothing at all. */
export class Silence extends Error {
  constructor() {
    super(NO_ANSWER);
  }
}

export interface Requests {
  ask(path: string, body?: object): Promise<ShareAnswer>;
  /** A person's published keys, or this user's own: asked for once. Throws the code of a refusal, which is not "none". */
  keysOf(email?: string): Promise<PublishedVaultKey[]>;
}

export function heard(answer: ShareAnswer): ShareAnswer {
  if (answer.error === NO_ANSWER) throw new Silence();
  if (answer.error === NOT_SIGNED_IN) throw new Error(NOT_SIGNED_IN);
  return answer;
}

/** Whether what was to end has ended, now or before. */
export const isOver = ({ ok, error = '' }: ShareAnswer): boolean => ok || error.includes('not_found');

export function openRequests({ shareCall }: ShareService): Requests {
  const lists = new Map<string, Promise<PublishedVaultKey[]>>();
  const ask: Requests['ask'] = async (path, body) => heard(await shareCall(path, body));

  async function askKeys(whose: string): Promise<PublishedVaultKey[]> {
    const answer = await ask('/share/key-get', whose ? { email: whose } : {});
    if (!answer.ok) throw new Error(answer.error || 'server');
    return keysIn(answer);
  }

  return {
    ask,
    keysOf(email = '') {
      const whose = accountId(email);
      const list = lists.get(whose) ?? askKeys(whose);
      lists.set(whose, list);
      return list;
    },
  };
}
