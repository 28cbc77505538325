const SEGMENT_BREAK = /&&|[;|`\r\n]|\$\(/;
const BEFORE_PROGRAM = /^(?:[A-Za-z_]\w*=|(?:env|nohup|time|command)$)/;

function programOf(segment: string): string {
  for (const [word] of segment.matchAll(/\S+/g)) {
    if (!BEFORE_PROGRAM.test(word)) return word.replace(/^['"]|['"]$/g, '');
  }
  return '';
}

/** Whether a shell command runs that CLI. Its name as an argument, as in `which codex`, proves nothing. */
export function cmdInvokes(command: unknown, cli: string): boolean {
  if (typeof command !== 'string' || !command.includes(cli)) return false;
  return command.split(SEGMENT_BREAK).some((segment) => {
    const program = segment.includes(cli) ? programOf(segment) : '';
    return program === cli || program.endsWith(`/${cli}`);
  });
}
