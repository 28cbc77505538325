// The levels of reasoning effort, and which of them each house accepts.

/** The levels, weakest first. */
export const NIVELES_MAC3 = ['low', 'medium', 'high', 'xhigh', 'max'] as const;

export type EffortLevel = (typeof NIVELES_MAC3)[number];

/** Holds while the owner has saved no level. */
export const ESFUERZO_FIJO: EffortLevel = 'high';

/** What stands in for each level that is not accepted. */
type Substitutes = Partial<Record<EffortLevel, EffortLevel>>;

const UP_TO_HIGH: Substitutes = { xhigh: 'high', max: 'high' };
const MINI: Substitutes = { ...UP_TO_HIGH, low: 'medium' };

/** Whether a model id, or a whole configuration, names a mini model. */
export const namesMiniModel = (text: string): boolean => /-mini\b/.test(text);

export const levelForMini = (level: EffortLevel): EffortLevel => MINI[level] ?? level;

function substitutesOf(house: string, model: string): Substitutes {
  if (house === 'codex') return namesMiniModel(model) ? MINI : { max: 'xhigh' };
  if (house === 'muse' || house === 'compat') return UP_TO_HIGH;
  if (house !== 'claude' && house !== 'anthropic') return {};
  if (/^claude-haiku-4-5\b/.test(model)) return UP_TO_HIGH;
  return /^claude-(?:opus|sonnet)-4-6\b/.test(model) ? { xhigh: 'high' } : {};
}

export function levelForHouse(level: EffortLevel, house: string, model: string): EffortLevel {
  return substitutesOf(house, model)[level] ?? level;
}
