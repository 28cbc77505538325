// The runner's notes in the manager's words: its chat has no ▶ to press.
import { PROVIDER } from './failures/steps.ts';
import { NO_ANSWER } from './replies/composing.ts';

/** The first ones would say the same thing twice if they were put together from the others. */
const WORDS: [note: string, said: string][] = [
  [NO_ANSWER, '⚠ Terminé sin escribir respuesta — la tarea NO está confirmada. Reenvíamela y la respondo de verdad.'],
  [PROVIDER, 'error del proveedor. Lo reintento solo cada pocos minutos.'],
  ['pulsa ▶ o reenvía', 'reenvía tu mensaje'],
  ['Reenvía o pulsa ▶', 'Reenvía'],
  ['pulsa ▶', 'reenvía tu mensaje'],
  ['Pulsa ▶', 'Reenvía tu mensaje'],
  ['press ▶', 'resend your message'],
  ['Press ▶', 'Resend your message'],
];

export const paraZuv = (note: string): string =>
  WORDS.reduce((text, [before, after]) => text.replaceAll(before, after), note);
