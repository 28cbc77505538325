// What the chat shows of a reply that goes to the user.
import { LEFT_UNFINISHED } from '../../../board/lifecycle/reasons.ts';
import type { DeliveryScope } from '../../../conversations/reply-fields.ts';
import { harnessRedriven } from '../../../outcome/assembly.ts';
import { deliveryProtocol } from '../../../outcome/delivery-blocks.ts';
import { mensajePendiente } from '../../../outcome/tasks/pending-text.ts';
import type { Parts } from '../parts.ts';
import { type JudgedReply, scopesOf } from './reply.ts';

export const NO_ANSWER =
  '⚠ El modelo terminó sin escribir respuesta. La tarea NO está confirmada: pulsa ▶ o reenvía para que la responda de ' +
  'verdad.';
const WORKED_ELSEWHERE = '⚠ Sigue en marcha en otro turno.';
const STOOD_STILL = 'sin avance en el último intento; revisa lo hecho y pulsa ▶ para seguir';

export interface Composed {
  content: string;
  /** Its unfinished cards wait for the user now. */
  isParked: boolean;
}

/**
 * Whether the hidden units keep the reply, so that the chat may show less of it. Without sound blocks they keep none.
 */
function isKept({ host, answer }: JudgedReply): boolean {
  const { valid, chunks } = deliveryProtocol(answer.text, scopesOf(host));
  return valid && chunks.length > 0;
}

export function composer(parts: Parts) {
  /** The application asked again, and got what the user has already seen. */
  function repeats({ host, hasAdvanced, text }: JudgedReply, scopes: readonly DeliveryScope[]): boolean {
    const history = host.history();
    if (hasAdvanced || !harnessRedriven(history)) return false;
    return parts.outcome.hayEntregaGuardada(history, scopes) || parts.outcome.entregaYaContiene(history, scopes, text);
  }

  function unfinished(reply: JudgedReply, delivered: string): Composed {
    const { host, completion, text } = reply;
    const isRepeated = repeats(reply, scopesOf(host));
    const reason = isRepeated ? STOOD_STILL : LEFT_UNFINISHED;
    const { movidas, ajenas } = parts.outcome.stopCountedContinuation(host, completion, reason);
    const isWorkedElsewhere = movidas === 0 && ajenas > 0;
    const onCards = parts.outcome.guardaEntregaEnTarjeta(completion.states, delivered);
    const note = isWorkedElsewhere ? WORKED_ELSEWHERE : '';
    const short = onCards || mensajePendiente(text, note);
    // Without a card, the chat is the only place for what the hidden turns before have delivered.
    const isOnlyHere = !onCards && !isWorkedElsewhere && completion.states.length === 0;
    const whole = onCards || isOnlyHere ? delivered : [text, note].filter(Boolean).join('\n\n');
    const content = isKept(reply) && !isOnlyHere ? short : whole || short;
    return { content, isParked: !isWorkedElsewhere };
  }

  return function compose(reply: JudgedReply): Composed {
    const { host, answer, verdict, text } = reply;
    const delivered = parts.outcome.completedTaskOutput(text, host, answer.text);
    if (verdict._countPending) return unfinished(reply, delivered);
    return { content: delivered || host.word(NO_ANSWER), isParked: false };
  };
}
