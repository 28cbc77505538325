const SHELL = /^(?:\/\S*\/)?(?:bash|zsh|sh) -l?c /;
/** A shell word is written in pieces: '…', "…", an escaped character, or plain ones. */
const PIECE = /'([^']*)'|"([^"\\]*(?:\\[\s\S][^"\\]*)*)"|\\([\s\S])|([^\s'"\\]+)/y;
const ESCAPED_IN_QUOTES = /\\([$`"\\])/g;

/** The one word that the text from `start` on is written as; undefined when it is none, or more than one. */
function onlyWord(text: string, start: number): string | undefined {
  let word = '';
  for (let at = start; at < text.length; at = PIECE.lastIndex) {
    PIECE.lastIndex = at;
    const [piece, single, double, escaped, plain] = PIECE.exec(text) ?? [];
    if (piece === undefined) return undefined;
    word += double?.replace(ESCAPED_IN_QUOTES, '$1') ?? single ?? escaped ?? plain;
  }
  return word;
}

/** What the agent asked for: the CLI runs it in a shell, and reports `/bin/bash -lc 'npm test'`. */
export function askedCommand(reported: string): string {
  const shell = SHELL.exec(reported)?.[0];
  return (shell && onlyWord(reported, shell.length)) || reported;
}
