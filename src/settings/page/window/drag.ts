import { $, isShown } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';

const KEPT_ACROSS = 60;
const KEPT_DOWN = 30;
const KEY_STEP = 20;
const ARROWS: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

let offset = { x: 0, y: 0 };
/** The pointer's place less the offset at the press, and the room measured then, while the header is held. */
let grip: { x: number; y: number; above: number } | undefined;

/** The room from the centred card up to the backdrop's edge, where the menu bar ends. */
const roomAbove = () => $('setCard').offsetTop;

function moveCard(x: number, y: number, above: number): void {
  const across = Math.max(0, innerWidth / 2 - KEPT_ACROSS);
  const down = Math.max(0, innerHeight / 2 - KEPT_DOWN);
  offset = { x: Math.max(-across, Math.min(x, across)), y: Math.max(-down, -above, Math.min(y, down)) };
  $('setCard').style.translate = `${offset.x}px ${offset.y}px`;
}

export function centreCard(): void {
  grip = undefined;
  moveCard(0, 0, 0);
}

export function startDragging(): void {
  const head = $('setHead');
  head.addEventListener('pointerdown', (event) => {
    if (event.button !== 0 || $('setClose').contains(event.target as Node)) return;
    grip = { x: event.clientX - offset.x, y: event.clientY - offset.y, above: roomAbove() };
    head.setPointerCapture(event.pointerId);
  });
  head.addEventListener('pointermove', (event) => {
    if (grip) moveCard(event.clientX - grip.x, event.clientY - grip.y, grip.above);
  });
  for (const type of ['pointerup', 'lostpointercapture']) {
    head.addEventListener(type, () => {
      grip = undefined;
    });
  }
  head.addEventListener('keydown', (event) => {
    const arrow = ARROWS[event.key];
    if (!arrow || outside.updates.holdsInput()) return;
    event.preventDefault();
    moveCard(offset.x + arrow[0] * KEY_STEP, offset.y + arrow[1] * KEY_STEP, roomAbove());
  });
  window.addEventListener('resize', () => {
    if (isShown($('settings'))) moveCard(offset.x, offset.y, roomAbove());
  });
}
