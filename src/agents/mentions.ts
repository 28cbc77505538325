// Where a prompt names a file as "@path", `claude` gives it to its model by itself.

/** Groups: the path, with blanks in it or without. */
export const MENTION = /@(?<!\S@)(?:"([^"\n]+)"|([^\s@"]\S*))/g;

/** For somebody else's words, which must fetch nothing of the user's. An agent that copies them leaves out the "\\". */
export const withoutMentions = (text: string): string => text.replace(/@(?<!\S@)/g, '\\@');
