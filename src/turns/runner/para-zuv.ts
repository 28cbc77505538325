// The runner's notes in the manager's words, for every chat that has no ▶ to press.
import type { LiveChat } from '../../conversations/live/chat.ts';
import { PROVIDER } from './failures/steps.ts';
import { NO_ANSWER } from './replies/composing.ts';

/**
 * What stands in a note, and what the manager says in its place. A longer text comes before the shorter one in it:
 * "pulsa ▶ o reenvía" would else say the same thing twice.
 */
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

/** The note as the chat shows it. An agent's chat has a ▶ on the board, for the cards that its turn carries. */
export const paraChat = ({ _turnTaskCards }: LiveChat, note: string): string =>
  _turnTaskCards?.size || !note.includes('▶') ? note : paraZuv(note);
