// What would leave without a file that is still on its way to it. A message goes by itself once the file is there. A card
// or a loop is closed or saved by its user alone.
import { isField } from './edits.ts';
import type { Parts } from './parts.ts';
import { ANYWHERE } from './queue.ts';

/**
 * When a second press counts, in ms after the first. One that comes sooner is half of a double one; later, nobody
 * remembers what it was said to do.
 */
const [DECIDED, FORGOTTEN] = [1000, 10_000];

const UNSENT = 'Tu mensaje sigue sin enviar.';

interface Coming {
  name: string;
  field: HTMLElement;
  node: string;
  /** Whether it was given after a press that still waits for control, and does not hold that up. */
  isLater: () => boolean;
}

interface Held {
  /** What stood in the composer when it was sent. A card and a loop have none. */
  text: string;
  at: number;
}

const reasonFor = ({ name, field }: Coming) =>
  isField(field)
    ? `Tu mensaje saldrá cuando ${name} termine de subirse. Repítelo para enviarlo ya, sin el archivo.`
    : `${name} aún se está subiendo. Espera a que termine, o repítelo para seguir sin él.`;

export function createHeld(parts: Parts, uploads: ReadonlySet<Coming>) {
  const { state, view } = parts;
  /** What waits, by the ids of its fields. */
  const held = new Map<string, Held[]>();

  /** Sends messages that have waited. False when their writer has changed the words since, or no input gets there. */
  function send(node: string, messages: Held[]): boolean {
    const field = view.nodes.get(node);
    if (!(field instanceof HTMLTextAreaElement) || !field.isConnected || field.closest('.hidden')) return false;
    if (!state.isController || !messages.every(({ text }) => field.value.startsWith(text))) return false;
    let length = 0;
    for (const { text } of messages) {
      parts.edits.messages.send(field, text.slice(length), ANYWHERE).catch(parts.edits.tell);
      length = text.length;
    }
    return true;
  }

  return {
    /**
     * Why a press has to wait. Nothing when there is no reason to, or its user insists. `words`: what it is to send, if
     * more may have been typed since.
     */
    objection(target: Element, event: string, key: unknown, words?: () => string): string | undefined {
      // While the server still works, this key is for the page as a whole.
      const from = key === 'Escape' ? (document.activeElement ?? target) : target;
      const isSent =
        event === 'click'
          ? target.matches('#kbEditor') || target.closest('.sendBtn:not(.stop), .loop-save, .code-close') !== null
          : (key === 'Enter' && target.matches('.panel textarea')) || (key === 'Escape' && from.closest('#kbEditor'));
      const place = isSent ? from.closest('.panel, .loop-form, #kbEditor') : undefined;
      // Files for one field go one after another. A chat that was out of view has another field since.
      const upload = [...uploads].findLast(
        ({ node, isLater }) => !isLater() && place?.contains(view.nodes.get(node) ?? null),
      );
      if (!upload) return undefined;
      const { node } = upload;
      const field = view.nodes.get(node);
      const text = isField(field) ? (words?.() ?? field.value) : '';
      const at = performance.now();
      const messages = held.get(node) ?? [];
      const told = messages.find((one) => one.text === text)?.at ?? at;
      // A message that its writer has changed since does not leave.
      const before = messages.filter((one) => one.text !== text && text.startsWith(one.text));
      const isForgotten = at - told > FORGOTTEN;
      if (isForgotten || at - told < DECIDED) {
        held.set(node, [...before, { text, at: isForgotten ? at : told }]);
        return reasonFor(upload);
      }
      held.delete(node);
      if (before.length > 0) send(node, before);
      return undefined;
    },

    /** Lets go what has waited for a file that is no longer on its way. */
    release(upload: Coming): void {
      const { name, node, field } = upload;
      parts.tools.takeBack(reasonFor(upload));
      if ([...uploads].some((other) => other.node === node)) return;
      const messages = held.get(node);
      held.delete(node);
      if (!messages || !isField(field) || send(node, messages)) return;
      parts.tools.notice(`${name} ya está en su chat. ${UNSENT}`);
    },

    /** Forgets what has waited for a file that does not come. Answers what this means for a message. */
    giveUp: ({ node, field }: Coming): string => (held.delete(node) && isField(field) ? ` ${UNSENT}` : ''),
  };
}
