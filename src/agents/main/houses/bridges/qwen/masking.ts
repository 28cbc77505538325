const LONGEST = 500;
const KEY_SHAPED = /[\w.~+/=-]{30,}/g;

/** Takes out whatever looks like a key. Every message that goes to the CLI in an error passes through it. */
export const limpia = (text: string): string => text.replace(KEY_SHAPED, '<…>').slice(0, LONGEST);
