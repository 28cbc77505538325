import { _trimWords } from '../../base/prose.ts';
import { ANSWER_FIRST } from '../../board/lifecycle/reasons.ts';
import { directiveNames } from '../directive-names.ts';
import { delivery, type WaitRequest } from '../user-waits.ts';

const TO_REVIEW = 'Para revisar — responde: ';
const NOT_CARRIED_OUT = 'Directivas no ejecutadas durante esta pausa: ';
const LINE_WORDS = 14;

export const UNSAVED = 'No se pudo guardar esta pausa. No cierres la aplicación hasta guardar el chat.';

type Questions = readonly Pick<WaitRequest, 'reason'>[];

const joined = (questions: Questions, by: string) => questions.map(({ reason }) => reason).join(by);

/** What the chat shows of a reply that asks. */
export function pauseText(reply: string, requests: readonly WaitRequest[]): string {
  const names = [...directiveNames(reply)].join(', ');
  return [delivery(reply, requests), joined(requests, '\n'), names && `${NOT_CARRIED_OUT}${names}.`]
    .filter(Boolean)
    .join('\n\n');
}

export const cardReason = (questions: Questions) => ANSWER_FIRST + joined(questions, ' ');

export const reviewLine = (questions: Questions) => TO_REVIEW + _trimWords(joined(questions, ' '), LINE_WORDS);

/** Whether a done line was written for a question. */
export const isQuestionLine = (text: string) => text.startsWith(TO_REVIEW);
