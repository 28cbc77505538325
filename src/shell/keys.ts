export interface KeyPress {
  key: string;
  /** The browser's accelerators go by this, whatever the keyboard's alphabet. */
  keyCode: number;
  ctrlKey: boolean;
  metaKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

const CARET_KEY = /^(Arrow\w+|Home|End|Backspace|Delete|Insert|Enter)$/;
const MODIFIER = /^(Control|Meta|Alt|AltGraph|Shift)$/;

function editsText({ key, keyCode, shiftKey }: KeyPress, mac: boolean): boolean {
  if (CARET_KEY.test(key)) return !(shiftKey && key === (mac ? 'Backspace' : 'Delete'));
  return (shiftKey ? 'VZ' : 'ACVXYZ').includes(String.fromCharCode(keyCode));
}

/** Whether the browser would act on this key as a browser: close, open, print, zoom, go back and the like. */
export function isBrowserKey(press: KeyPress, mac: boolean): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = press;
  // The browser remembers a zoom that slipped through, so the key that undoes it stays.
  if (MODIFIER.test(key) || (key === '0' && !altKey)) return false;
  if (/^F\d+$/.test(key)) return !(shiftKey && key === 'F10') && !(altKey && key === 'F4');
  if (key.startsWith('Browser') || (shiftKey && key === 'Escape')) return true;
  if (mac) return metaKey && !editsText(press, mac) && !/^[hm`]$/.test(key);
  // Control with Alt is how some keyboards type their third row of characters.
  if (ctrlKey) return !altKey && !editsText(press, mac);
  return altKey && /^([a-z\d]|ArrowLeft|ArrowRight|Home)$/i.test(key);
}
