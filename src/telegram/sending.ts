// The replies on their way to the phones. Each stands in the outbox before its first piece leaves, and until the relay has
// taken or refused it, so that whoever runs next goes on with it.
import { attempt, attemptAsync } from '../base/answer.ts';
import type { OutboxEntry } from './channels.ts';
import type { PhonePorts } from './ports.ts';
import { waits } from './waits.ts';

const UNREADABLE = 'La cola de Telegram no se pudo leer; se mantiene intacta';
const UNSAVED = 'No se pudo guardar la cola de Telegram. La respuesta sigue en el chat y se enviará más tarde';
const NOT_SENT = 'No se pudo enviar la respuesta a Telegram';
const UNCERTAIN = 'Puede que una respuesta no haya llegado a Telegram: míralo en Ajustes → Telegram';
const REFUSED = 'Telegram rechazó una respuesta: se descarta';
const DISCARDED = 'Envíos inciertos descartados; no se reenviarán';
const NOT_DISCARDED = 'No se pudieron descartar todos los envíos inciertos. Inténtalo más tarde';

export type Reply = Pick<OutboxEntry, 'id' | 'chat' | 'text' | 'words'>;

const SETTLED = 'already_delivered';
const NO_ANSWER = 'http_0';

/** `noteSent` hears what became of a reply: its phone has it, or nobody knows. */
export function createSending(
  { api, clock, toast, showUncertain }: PhonePorts,
  noteSent: (entry: OutboxEntry, isThere: boolean) => void,
) {
  /** The replies that may have arrived, also while no file takes their names. */
  const _tgSessionQuarantine = new Set<string>();
  /** The replies that the relay did not take at the last try. */
  const failing = new Set<string>();
  let isSending = false;
  let isDiscarding = false;
  /**
   * The troubles that the user was told of. Every pass meets them anew, and each is told once for as long as it lasts.
   */
  const standing = new Set<string>();

  function tell(trouble: string, isThere: boolean): void {
    if (isThere && !standing.has(trouble)) toast(trouble, waits.notice);
    if (isThere) standing.add(trouble);
    else standing.delete(trouble);
  }

  function load(): OutboxEntry[] | undefined {
    const answer = attempt(() => api.tgOutLoad());
    const outbox = Array.isArray(answer) ? answer : undefined;
    tell(UNREADABLE, !outbox);
    return outbox;
  }

  function change(edit: (outbox: OutboxEntry[]) => OutboxEntry[]): boolean {
    const outbox = load();
    if (!outbox) return false;
    const isSaved = attempt(() => api.tgOutSave(edit(outbox))) === true;
    tell(UNSAVED, !isSaved);
    return isSaved;
  }

  const isUncertain = ({ id, ambiguousAt }: OutboxEntry) => Boolean(ambiguousAt) || _tgSessionQuarantine.has(id);

  const drop = (ids: readonly string[]) => change((outbox) => outbox.filter(({ id }) => !ids.includes(id)));

  const note = (id: string, changes: Partial<OutboxEntry>) =>
    change((outbox) => outbox.map((entry) => (entry.id === id ? { ...entry, ...changes } : entry)));

  /** Sets a reply aside that may have arrived. It is not sent again by itself, whatever of this can be stored. */
  function setAside(entry: OutboxEntry, sent: number): void {
    const { id } = entry;
    const at = clock.now();
    _tgSessionQuarantine.add(id);
    attempt(() => api.tgOutQuarantine(id));
    note(id, { sent, at, ambiguousAt: at });
    noteSent(entry, false);
    toast(UNCERTAIN, waits.notice);
    showUncertain();
  }

  /**
   * Sends a reply. True when the next one may follow. The others wait behind one that failed, or they would overtake
   * it, but only until it fails again by itself: the relay may never take it.
   */
  async function sendOne(entry: OutboxEntry): Promise<boolean> {
    const { id, chat, text, sent } = entry;
    const answer = await attemptAsync(() => api.tgSend(chat, text, sent, id));
    if (!answer) return false;
    const hasFailedBefore = failing.delete(id);
    const isRefused = !answer.ok && (answer.permanent || answer.error === 'other_bot');
    if (isRefused) toast(REFUSED, waits.notice);
    if (answer.ok) noteSent(entry, true);
    if (answer.ok || isRefused) {
      tell(NOT_SENT, failing.size > 0);
      return drop([id]);
    }
    if (answer.ambiguous) {
      setAside(entry, answer.sent);
      return true;
    }
    if (answer.sent > sent) note(id, { sent: answer.sent, at: clock.now() });
    // The user knows that it is off here.
    if (answer.error === 'off') return false;
    failing.add(id);
    tell(NOT_SENT, true);
    return hasFailedBefore && answer.error !== NO_ANSWER;
  }

  return {
    /** Puts replies into the outbox. False when they are not certain to be sent. */
    add(replies: readonly Reply[]): boolean {
      const [at, sent, bot] = [clock.now(), 0, ''];
      return change((outbox) => {
        const known = new Set(outbox.map(({ id }) => id));
        return [...outbox, ...replies.flatMap((reply) => (known.has(reply.id) ? [] : { ...reply, sent, at, bot }))];
      });
    },

    /** Sends all that waits, in its order, until one fails. */
    async send(): Promise<void> {
      if (isSending) return;
      isSending = true;
      const tried = new Set<string>();
      const nextOne = () => load()?.find((entry) => !isUncertain(entry) && !tried.has(entry.id));
      for (let entry = nextOne(); entry && (await sendOne(entry)); entry = nextOne()) tried.add(entry.id);
      isSending = false;
    },

    countUncertain: () => load()?.filter(isUncertain).length ?? 0,

    async discardUncertain(): Promise<void> {
      const uncertain = isDiscarding ? undefined : load()?.filter(isUncertain);
      // Another installation may have settled them.
      if (!uncertain?.length) return showUncertain();
      isDiscarding = true;
      const settled: string[] = [];
      for (const { id, sent } of uncertain) {
        const answer = await attemptAsync(() => api.tgResolve(id, sent, 'discard'));
        if (answer?.ok || answer?.error === SETTLED) settled.push(id);
      }
      isDiscarding = false;
      if (settled.length > 0 && drop(settled)) {
        attempt(() => api.tgOutUnquarantine(settled));
        for (const id of settled) _tgSessionQuarantine.delete(id);
        showUncertain();
        if (settled.length === uncertain.length) return toast(DISCARDED, waits.notice);
      }
      toast(NOT_DISCARDED, waits.notice);
    },
  };
}
