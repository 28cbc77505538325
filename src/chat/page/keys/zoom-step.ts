/** The steps by what the user sees on the key, which comes first: a Swedish + lies where others have their −. */
const BY_SIGN = new Map(Object.entries({ '+': 1, '=': 1, '-': -1, '0': 0 }));
const BY_PLACE = new Map(Object.entries({ Equal: 1, NumpadAdd: 1, Minus: -1, NumpadSubtract: -1, Digit0: 0 }));

/** The step that a key asks for, in tenths; 0 goes back to the full size. */
export const zoomStepOf = ({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): number | undefined =>
  BY_SIGN.get(key) ?? BY_PLACE.get(code);
