const LONGEST = 500;
const KEY_SHAPED = /[\w.~+/=-]{30,}/g;

/** For every message that goes to the CLI in an error: whatever looks like a key is taken out. */
export const limpia = (text: string): string => text.replace(KEY_SHAPED, '<…>').slice(0, LONGEST);
