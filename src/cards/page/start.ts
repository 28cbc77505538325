import { refreshModelCatalog } from '../../accounts/page/index.ts';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { MINUTE } from '../../base/durations.ts';
import { answerLines, kbEnRevision } from '../../board/page/index.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { allLivePanels, apuntaModelosDelPanel, type Neighbours } from '../../conversations/page/index.ts';
import type { CardLines } from '../../outcome/ports.ts';
import { createCards } from '../index.ts';
import { resumenSinMotivo } from '../lines/summary.ts';
import { cardCompanions } from '../newcomers.ts';
import { outside } from './outside.ts';
import { cardPorts } from './ports.ts';

/** Cards at work, as the features around them know them. `start` fills in the rest of this and of the next. */
export const cardsAtWork = { kbEnRevision, resumenSinMotivo } as Neighbours['cards'];

export const cardLines = {} as CardLines;

/** Has agents give back the models that they borrowed for their cards, and looks for new models. */
function followModels(): void {
  for (const panel of allLivePanels()) attempt(() => apuntaModelosDelPanel(panel));
  void attemptAsync(refreshModelCatalog);
}

/** Comes after the board and the turns. */
export function start(context: PageContext): void {
  Object.assign(outside, context);
  const ports = cardPorts();
  const cards = createCards(ports);
  outside.cards = cards;
  const { owners, play, stops, lines, watchdog } = cards;
  Object.assign(cardsAtWork, {
    ...owners,
    ...play,
    ...stops,
    religaLineasDelVigilante: (history) => void lines.religaLineasDelVigilante(history),
  } satisfies Partial<Neighbours['cards']>);
  const { kbConfirmaLineaDeTarjetas } = answerLines;
  Object.assign(cardLines, { ...lines, kbConfirmaLineaDeTarjetas } satisfies CardLines);
  ports.newcomers.add(cardCompanions(ports, cards));
  play.start();
  watchdog.start();
  context.clock.every(MINUTE, followModels);
}
