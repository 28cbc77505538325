// Takes the values of credentials out of a text and leaves their names. A conversation can hold anything at any length,
// so no pattern here scans the same stretch from more than one start.

const GONE = '[REDACTED]';
const LONG_RUN_MIN = 40;

/**
 * Finds a block such as a private key. It also matches one that never ends, to be done with the rest of the text in one
 * pass.
 */
const PEM_BLOCK = /-----BEGIN [^-]+-----[\s\S]*?(?:(-----END [^-]+-----)|$)/g;
const BEARER = /\b(authorization|auth)\s*:\s*bearer\s+\S+/gi;
const NAMED_VALUE =
  /(password|passwd|contraseña|secret|token|bearer|(?:api|access|private)[_-]?key)\s*(?:["']\s*)?[:=]\s*["']?[^\s"',}]+/gi;
// "x{39}x*" in place of "x{39,}", which takes stack for every character.
const LONG_RUN = /\b(\w[\w+/-]{39}[\w+/-]*)={0,2}/g;

/** Takes out a run up to its last word boundary. Asking the pattern for that would have it go back over the run. */
function withoutLongRun(found: string, run: string): string {
  let end = run.length;
  while ('+/-'.includes(run.charAt(end - 1))) end--;
  if (end < LONG_RUN_MIN) return found;
  return end === run.length ? GONE : GONE + found.slice(end);
}

export function redactSecretsForCompaction(text: string): string {
  return text
    .replace(PEM_BLOCK, (block, end) => (end ? '[REDACTED KEY]' : block))
    .replace(BEARER, `$1: Bearer ${GONE}`)
    .replace(NAMED_VALUE, `$1: ${GONE}`)
    .replace(LONG_RUN, withoutLongRun);
}
