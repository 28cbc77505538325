import {
  areChatsInFront,
  type ChatPanel,
  chatInFront,
  hasCommandKey,
  keepingPlace,
} from '../../../conversations/page/index.ts';
import { create, hide, show } from '../../../ui/page/index.ts';
import { zoomStepOf } from './zoom-step.ts';

const TEXT_SIZE = 16;
const MARGIN = 8;
/** The bounds of the factor in tenths, which add up exactly. */
const [SMALLEST, LARGEST] = [5, 25];

export interface ZoomTarget {
  /** Receives the text size. */
  host: HTMLElement;
  /** Keeps the factor. */
  key: ChatPanel;
  /** The badge shows in its corner. */
  rectEl: HTMLElement;
}

let badge: HTMLElement | undefined;

function chatZoomTarget(): ZoomTarget | null {
  const key = chatInFront();
  if (!key) return null;
  const host = areChatsInFront() ? key.el : key.messages;
  return { host, key, rectEl: host };
}

function applyChatZoom({ host, key, rectEl }: ZoomTarget): void {
  const factor = key._zoom ?? 1;
  keepingPlace(key, () => host.style.setProperty('--chat-size', `${(TEXT_SIZE * factor).toFixed(1)}px`));
  const { top, right } = rectEl.getBoundingClientRect();
  badge ??= document.body.appendChild(
    create('div', { id: 'zoomBadge', className: 'passing-note zoom-badge', role: 'status' }),
  );
  badge.textContent = `${Math.round(factor * 100)}%`;
  badge.style.top = `${top + MARGIN}px`;
  badge.style.right = `${Math.max(MARGIN, innerWidth - right + MARGIN)}px`;
  show(badge);
}

export function hideZoomBadge(): void {
  if (badge) hide(badge);
}

export function zoomByKey(event: KeyboardEvent): void {
  const step = zoomStepOf(event);
  if (step === undefined || !hasCommandKey(event)) return;
  const target = chatZoomTarget();
  if (!target) return;
  event.preventDefault();
  const tenths = Math.round((target.key._zoom ?? 1) * 10) + step;
  target.key._zoom = step === 0 ? 1 : Math.min(LARGEST, Math.max(SMALLEST, tenths)) / 10;
  applyChatZoom(target);
}
