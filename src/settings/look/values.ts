import { firstText, recordOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';

/** Each field's name is also its key in the page's storage. An empty font is the system's. */
export const DEF = {
  font: '',
  uiFont: '',
  size: '15',
  leading: '1.55',
  bg: '#1f2230',
  surface: '#2a2d3c',
  textColor: '#e8e8e8',
  accent: '#7c5cff',
};

export type Appearance = Readonly<typeof DEF>;

/** Background and surface are stored with the rest, but never read back. */
const EDITABLE = ['font', 'uiFont', 'size', 'leading', 'textColor', 'accent'] as const;

export type Editable = (typeof EDITABLE)[number];

function withDefaults(read: (key: Editable) => unknown): Appearance {
  return { ...DEF, ...Object.fromEntries(EDITABLE.map((key) => [key, firstText(read(key), DEF[key])])) };
}

export const appearanceOf = (snapshot: unknown) => withDefaults((key) => recordOf(snapshot)[key]);

export const readAppearance = (storage: KeyValueStorage) => withDefaults((key) => readStored(storage, key));

/** Stores a look. False when the storage refused a value. */
export function storeAppearance(storage: KeyValueStorage, values: Appearance): boolean {
  return Object.entries(values).every(([key, value]) => writeStored(storage, key, value));
}

/** Replaces pure blue as the colour of texts, once only: pure blue that is chosen afterwards stays. */
export function repairBlueText(storage: KeyValueStorage): void {
  if (readStored(storage, 'fixBlueText1') !== null) return;
  writeStored(storage, 'fixBlueText1', '1');
  if (readStored(storage, 'textColor')?.toLowerCase() === '#0000ff') writeStored(storage, 'textColor', DEF.textColor);
}

/** "#rrggbb" for six hexadecimal digits, with or without "#". */
export function hexColour(text: string): string | undefined {
  const digits = /^#?([0-9a-f]{6})$/i.exec(text)?.[1];
  return digits && `#${digits.toLowerCase()}`;
}
