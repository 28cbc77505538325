// The language of a reply, and the marks by which the page's rules ask for one or for a review.

export type LanguageMandate = 'ENGLISH' | 'SPANISH';

export const REVIEW_SENTINEL = '[[NN_REVIEW_MANDATE]]';

/** The application's own language, which the main process never changes. */
export const currentLang: LanguageMandate = 'SPANISH';

export function tailLangMandate(tail = ''): LanguageMandate | undefined {
  return /\[\[NN_LANG:(ENGLISH|SPANISH)\]\]/.exec(tail)?.[1] as LanguageMandate | undefined;
}

/** The rules as a model reads them. */
export function withoutSentinels(tail = ''): string {
  return tail.replace(/\n?\[\[NN_(?:REVIEW_MANDATE|LANG:[A-Z]+)\]\]/g, '');
}

/** Opens every system string. */
export function langInstruction(mandate?: string): string {
  return (
    `OUTPUT LANGUAGE: Your default reply language is ${mandate || currentLang}. Do not switch because the user or ` +
    "the project's files use another one. When one of the user's rules or his latest message explicitly asks for a " +
    'language, use that one. Never mention, explain or narrate which language you use.'
  );
}
