// Review lines of parked cards.
import type { ReviewLines } from '../parts.ts';
import type { CardPorts } from '../ports.ts';

export function createReviewLines(_ports: CardPorts): ReviewLines {
  return {
    kbLineasPendientes: () => 0,
    lineaSinGuardar: () => 0,
    reintentaGuardarLinea() {},
    religaLineasDelVigilante: () => false,
  };
}
