// Where a prompt names a file as "@path", `claude` gives it to its model by itself.

/** The sign of a mention, behind a blank, or behind the signs that end a Chinese or Japanese sentence. */
export const MENTION_SIGN = /@(?<![^\s、。！？]@)/;

/** Groups: the path, with blanks in it or without. */
export const MENTION = new RegExp(String.raw`${MENTION_SIGN.source}(?:"([^"\n]+)"|([^\s@"]\S*))`, 'g');

/** Somebody else's words, which must fetch nothing of the user's. An agent that copies them leaves out the "\\". */
export const withoutMentions = (text: string): string => text.replace(new RegExp(MENTION_SIGN, 'g'), '\\@');
