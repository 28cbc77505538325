// What the chat shows of a reply that goes to the user.
import { LEFT_UNFINISHED } from '../../../board/lifecycle/reasons.ts';
import type { DeliveryScope } from '../../../conversations/reply-fields.ts';
import { harnessRedriven } from '../../../outcome/assembly.ts';
import type { Parts } from '../parts.ts';
import { type JudgedReply, scopesOf } from './reply.ts';
import { hasRealContent } from './reply-text.ts';
import { mayHaveDone } from './wordless.ts';

export const NO_ANSWER =
  '⚠ El modelo terminó sin escribir respuesta. La tarea NO está confirmada: pulsa ▶ o reenvía para que la responda de ' +
  'verdad.';
/** The same where the order, sent again, might be carried out twice. */
const DONE_SILENTLY =
  '⚠ Terminé sin escribir respuesta, pero puede que ya esté hecho: no lo pidas otra vez. Escribe «continúa» y te digo ' +
  'cómo quedó.';
const WORKED_ELSEWHERE = '⚠ Sigue en marcha en otro turno.';
const UNFINISHED = 'Quedó a medias.';
const STOOD_STILL = 'sin avance en el último intento; revisa lo hecho y pulsa ▶ para seguir';

export interface Composed {
  content: string;
  /** Its unfinished cards wait for the user now. */
  isParked: boolean;
}

export function composer({ outcome }: Pick<Parts, 'outcome'>) {
  /** The application asked again, and got what the user has already seen. */
  function repeats({ host, hasAdvanced, text }: JudgedReply, scopes: readonly DeliveryScope[]): boolean {
    const history = host.history();
    if (hasAdvanced || !harnessRedriven(history)) return false;
    return outcome.hayEntregaGuardada(history, scopes) || outcome.entregaYaContiene(history, scopes, text);
  }

  /** What it delivers, as the chat shows it. */
  function deliveredBy({ host, answer, completion, text }: JudgedReply): string {
    // Counted work is given whole, and so is what a reply without words only calls done.
    const isCounted = [completion, ...completion.states, ...completion.directStates].some(({ plan }) => plan?.total);
    const isWhole = isCounted || !hasRealContent(text);
    return (isWhole ? outcome.completedTaskOutput : outcome.newTaskOutput)(text, host, answer.text);
  }

  function unfinished(reply: JudgedReply): Composed {
    const { host, answer, completion, text } = reply;
    const whole = outcome.completedTaskOutput(text, host, answer.text);
    const delivered = deliveredBy(reply);
    const isRepeated = repeats(reply, scopesOf(host));
    const reason = isRepeated ? STOOD_STILL : LEFT_UNFINISHED;
    const { movidas, ajenas } = outcome.stopCountedContinuation(host, completion, reason);
    const isWorkedElsewhere = movidas === 0 && ajenas > 0;
    const onCards = outcome.guardaEntregaEnTarjeta(completion.states, whole);
    // A card shows no more than the beginning. Without one, the chat is the only place for what the hidden turns before
    // have delivered.
    const isAllShown = onCards || (!isWorkedElsewhere && completion.states.length === 0);
    const shown = isAllShown ? delivered : [text, isWorkedElsewhere && WORKED_ELSEWHERE].filter(Boolean).join('\n\n');
    return { content: shown || UNFINISHED, isParked: !isWorkedElsewhere };
  }

  return function compose(reply: JudgedReply): Composed {
    const { host, verdict, text, readsOn } = reply;
    if (readsOn && text) return { content: text, isParked: false };
    if (verdict._countPending) return unfinished(reply);
    const delivered = deliveredBy(reply);
    const isUnsure = mayHaveDone(reply, [...reply.appActions, ...reply.repeats]);
    return { content: delivered || host.word(isUnsure ? DONE_SILENTLY : NO_ANSWER), isParked: false };
  };
}
