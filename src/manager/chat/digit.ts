interface Press {
  key: string;
  code: string;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

/**
 * The digit that is pressed with Ctrl or ⌘. What the user reads on the key comes first. A French keyboard has its
 * digits behind Shift, and "-" in the place of 6. The number pad has digits or arrows.
 */
export function digitOf({ key, code, ctrlKey, metaKey, altKey, shiftKey }: Press): number | undefined {
  if (!(ctrlKey || metaKey) || altKey || shiftKey) return undefined;
  const byPlace = /^[-+=0]$/.test(key) ? undefined : /^Digit([1-9])$/.exec(code)?.[1];
  const digit = /^[1-9]$/.test(key) ? key : byPlace;
  return digit === undefined ? undefined : Number(digit);
}
