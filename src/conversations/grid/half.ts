// The half view: one agent takes a share of the width, and the others are stacked beside it.
import { numberOf, parseJson, recordOf, textOf } from '../../base/json.ts';

export const MIN_STACK_WEIGHT = 0.15;
export const EVEN_SHARE = 50;

export interface HalfState {
  /** The main agent's chat; null while the half view is off. */
  halfConvId: string | null;
  halfSide: 'left' | 'right';
  /** The main agent's share of the width. */
  halfMainPct: number;
  /** The heights in the stack, by chat, so that each stays with its agent when others leave the stack. */
  halfStackFr: Map<string, number>;
}

/** Where page storage keeps a workspace's half view. */
export const halfKeyOf = (wsId: string | null) => `halfView:${wsId ?? ''}`;

export const withinShare = (percent: number) => Math.min(85, Math.max(15, percent));

export function parseHalfState(text: string | null): HalfState {
  const { conv, side, pct, frById } = recordOf(parseJson(text));
  const weights = Object.entries(recordOf(frById)).map(([id, weight]) => [id, numberOf(weight)] as const);
  return {
    halfConvId: textOf(conv) || null,
    halfSide: side === 'right' ? 'right' : 'left',
    halfMainPct: withinShare(numberOf(pct) || EVEN_SHARE),
    halfStackFr: new Map(weights.filter(([, weight]) => weight > MIN_STACK_WEIGHT)),
  };
}

/** The text that page storage keeps; null while the half view is off. */
export function halfStateText({ halfConvId, halfSide, halfMainPct, halfStackFr }: HalfState): string | null {
  if (!halfConvId) return null;
  return JSON.stringify({
    conv: halfConvId,
    side: halfSide,
    pct: halfMainPct,
    frById: Object.fromEntries(halfStackFr),
  });
}
