import { canonicalProductText } from './product-text.ts';
import { BOARD_TEXTS } from './texts/board.ts';
import { CHAT_TEXTS } from './texts/chat.ts';
import { FRAME_TEXTS } from './texts/frame.ts';
import { LIBRARY_TEXTS } from './texts/library.ts';

export type Language = 'en' | 'es';

const allTexts = () => ({ ...FRAME_TEXTS, ...CHAT_TEXTS, ...BOARD_TEXTS, ...LIBRARY_TEXTS });

export type TextKey = keyof ReturnType<typeof allTexts>;

type Column = Readonly<Record<TextKey, string>>;

function column(language: Language): Column {
  const rows = Object.entries(allTexts()).map(([key, text]) => [key, canonicalProductText(text[language])]);
  return Object.fromEntries(rows);
}

export const LANG: Language = 'es';

// The marks let a bundle that looks nothing up, such as the head script, leave the table out.
export const TR: Readonly<Record<Language, Column>> = {
  en: /* @__PURE__ */ column('en'),
  es: /* @__PURE__ */ column('es'),
};

export function t(key: TextKey): string {
  return (Object.hasOwn(TR.en, key) && (TR[LANG][key] || TR.en[key])) || key;
}

/** Replaces the first `{name}`. The value is taken literally, whatever signs it holds. */
export function fillPlaceholder(text: string, name: string, value: string | number): string {
  return text.replace(`{${name}}`, () => String(value));
}
