import { CARRIER_KEYS, type PageTools } from '../../surface-messages.ts';
import { intercept } from './elements.ts';

const FOCUS_EVENTS = ['focus', 'blur', 'focusin', 'focusout', 'visibilitychange'];

async function readBlob(type: string): Promise<Blob | undefined> {
  if (type === 'text/plain') return new Blob([await navigator.clipboard.readText()]);
  return (await navigator.clipboard.read()).find((item) => item.types.includes(type))?.getType(type);
}

export function clipboardTools(): Omit<PageTools, 'notify'> {
  let held = new Uint8Array();
  let pieces: Uint8Array<ArrayBuffer>[] = [];
  let borrowed = false;
  let catching = false;
  let caught = { texts: new Map<string, string>(), files: [] as File[] };

  for (const type of FOCUS_EVENTS) {
    window.addEventListener(type, (event) => borrowed && event.stopImmediatePropagation(), true);
  }
  intercept(['keydown'], (event) => {
    catching = event.key === CARRIER_KEYS.catchPaste;
    if (catching || event.key === CARRIER_KEYS.edit) event.stopImmediatePropagation();
  });
  intercept(['paste'], (event) => {
    const data = event.clipboardData;
    if (!catching || !data) return;
    catching = false;
    event.stopImmediatePropagation();
    event.preventDefault();
    caught = { texts: new Map(data.types.map((type) => [type, data.getData(type)])), files: [...data.files] };
  });

  return {
    borrowFocus() {
      borrowed = !document.hasFocus();
      return borrowed;
    },
    returnFocus() {
      borrowed = false;
      // The real focus may have come meanwhile, unheard.
      if (document.hasFocus()) window.dispatchEvent(new FocusEvent('focus'));
    },
    async readClipboard(type) {
      const blob = await readBlob(type);
      if (!blob) return null;
      held = new Uint8Array(await blob.arrayBuffer());
      return held.length;
    },
    takePiece(start, end) {
      const piece = held.subarray(start, end).toBase64();
      if (end >= held.length) held = new Uint8Array();
      return piece;
    },
    addPiece(start, base64) {
      if (start === 0) pieces = [];
      pieces.push(Uint8Array.fromBase64(base64));
    },
    writeClipboard: (type) =>
      navigator.clipboard.write([new ClipboardItem({ [type]: new Blob(pieces.splice(0), { type }) })]),
    canCatchPaste() {
      caught = { texts: new Map(), files: [] };
      return document.hasFocus() && !document.activeElement?.matches('iframe, embed, object');
    },
    caughtText: (type) => caught.texts.get(type) ?? '',
    caughtFiles: () => caught.files,
  };
}
