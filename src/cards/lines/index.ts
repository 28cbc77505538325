// Review lines of parked cards.
import type { ReviewLines } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import { createRetying } from './old-bubbles.ts';
import { createPlaces } from './places.ts';
import { createUnsavedLines } from './unsaved.ts';
import { createWriter } from './writer.ts';

export function createReviewLines(ports: CardPorts): ReviewLines {
  const places = createPlaces(ports);
  return {
    kbLineasPendientes: createWriter(ports, places),
    ...createUnsavedLines(ports),
    religaLineasDelVigilante: createRetying(ports, places),
  };
}
