// The notice of a main model that has changed by itself. It waits for the user, who may be asleep.
import { holdNotice } from '../../../ui/page/index.ts';
import type { ModelId } from '../../records.ts';
import { waits } from '../../waits.ts';
import { outside } from './outside.ts';
import { modelState } from './state.ts';

let shown = '';
let isBeingRead = false;
let hide = () => {};

function draw(): void {
  const { text } = modelState.news;
  if (text === shown) return;
  hide();
  shown = text;
  isBeingRead = false;
  hide = text ? holdNotice(text) : () => {};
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

function noteSignOfLife(): void {
  if (!shown || isBeingRead) return;
  isBeingRead = true;
  const text = shown;
  outside.clock.after(waits.modelNotice, () => text === shown && settleNews());
}

export function startNews(): void {
  for (const type of ['pointerdown', 'keydown']) document.addEventListener(type, noteSignOfLife, true);
}
