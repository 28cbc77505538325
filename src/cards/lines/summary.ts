// The words of review lines. Earlier versions wrote other ones, which stand in stored chats.
import { LINEA_SIN_CERRAR } from '../../outcome/line-text.ts';

const OLD_NOT_CLOSED = 'To review — not closed';
const WITH_REASON = /^(?:Para revisar|To review): /;

export const hasOldReason = (summary: string) => WITH_REASON.test(summary);

export const saysNotClosed = (summary: string) => summary === LINEA_SIN_CERRAR || summary === OLD_NOT_CLOSED;

/** A stored summary as its done line shows it. */
export const resumenSinMotivo = (summary: string): string => (hasOldReason(summary) ? LINEA_SIN_CERRAR : summary);
