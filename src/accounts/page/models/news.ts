// The notice of a main model that has changed by itself.
import { holdNews } from '../../../ui/page/index.ts';
import type { ModelId } from '../../records.ts';
import { waits } from '../../waits.ts';
import { outside } from './outside.ts';
import { modelState } from './state.ts';

let shown = '';
let hide = () => {};

function draw(): void {
  const { text } = modelState.news;
  if (text === shown) return;
  hide();
  shown = text;
  hide = text ? holdNews(outside.clock, text, waits.modelNotice, settleNews) : () => {};
}

export function tellNews(): void {
  modelState.news.follow(modelState.choice);
  draw();
}

/** Takes the notice away: the user has read it, or has picked that model himself. */
export function settleNews(picked?: ModelId): void {
  modelState.news.settle(picked);
  draw();
}
