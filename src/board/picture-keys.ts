// What a key does to the picture that a click has selected in a rich text, in the window as in a browser.

interface Key {
  key: string;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
}

/**
 * What becomes of the picture. It stays selected for a command, which may copy it. Whatever else types has `left` it,
 * and goes on behind it.
 */
export function pictureAfter({ key, ctrlKey, metaKey, altKey }: Key): 'gone' | 'selected' | 'left' {
  if (key === 'Backspace' || key === 'Delete') return 'gone';
  // Alt and AltGr write signs, too, and Windows calls the second one Ctrl and Alt.
  const isSign = altKey && (key.length === 1 || key === 'Dead');
  const isCommand = (ctrlKey || metaKey || altKey) && !isSign;
  return isCommand || key === 'Shift' ? 'selected' : 'left';
}
