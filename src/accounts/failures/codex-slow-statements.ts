// The Codex CLI warns of each slow database query on standard error, and quotes the statement over several lines.
// Its words would pass for a limit or a refusal. A record is taken out only when all of it is proven to be one.

const HEADER = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?Z\s+WARN\s+sqlx::query:\s+slow statement:\s*/i;
const STATEMENT_KEY = 'db.statement="';
const THRESHOLD_KEY = 'slow_threshold';
const METADATA_KEY = /\s+([A-Za-z_][\w.-]*)=/y;
const UNQUOTED_VALUE = /\S+/y;
const NONE = -1;

/** The position just after the first double quote that no backslash escapes. */
function closingQuote(line: string, from: number): number {
  for (let at = from; at < line.length; at++) {
    if (line[at] === '\\') at++;
    else if (line[at] === '"') return at + 1;
  }
  return NONE;
}

function valueEnd(text: string, from: number): number {
  if (text[from] === '"') return closingQuote(text, from + 1);
  UNQUOTED_VALUE.lastIndex = from;
  return UNQUOTED_VALUE.test(text) ? UNQUOTED_VALUE.lastIndex : NONE;
}

function metadataHasSlowThreshold(rest: string): boolean {
  const metadata = rest.trimEnd();
  let found = false;
  for (let at = 0; at < metadata.length; ) {
    METADATA_KEY.lastIndex = at;
    const key = METADATA_KEY.exec(metadata)?.[1];
    at = key ? valueEnd(metadata, METADATA_KEY.lastIndex) : NONE;
    if (at === NONE) return false;
    found ||= key === THRESHOLD_KEY;
  }
  return found;
}

/** What follows the opening quote, when the line begins a record. */
function statementOf(line: string): string | undefined {
  const start = HEADER.exec(line)?.[0].length;
  return start && line.startsWith(STATEMENT_KEY, start) ? line.slice(start + STATEMENT_KEY.length) : undefined;
}

/** Whether the quotes hold metadata: the real closing quote was lost then, so the end of the record is unknown. */
const holdsMetadata = (quoted: string): boolean => quoted.includes(`${THRESHOLD_KEY}=`);

function closesRecord(text: string): boolean {
  const quoteEnd = closingQuote(text, 0);
  return !holdsMetadata(text.slice(0, quoteEnd)) && metadataHasSlowThreshold(text.slice(quoteEnd));
}

/** The index after the last line of a record whose statement is open at line `from`. */
function recordEnd(lines: string[], from: number): number {
  for (let index = from; index < lines.length; index++) {
    const line = lines[index] ?? '';
    if (HEADER.test(line)) break;
    if (closingQuote(line, 0) !== NONE) return closesRecord(line) ? index + 1 : NONE;
    if (holdsMetadata(line)) break;
  }
  return NONE;
}

/** Standard error without such records. `cut`: its front was discarded, so it may begin in the middle of one. */
export function withoutDiagnosticRecords(stderr: string, cut = false): string {
  if (!stderr.includes(THRESHOLD_KEY)) return stderr;
  // Each line keeps its ending, which every test here reads as white space.
  const lines = stderr.split(/(?<=\n)/);
  let kept = '';
  let index = cut ? Math.max(0, recordEnd(lines, 0)) : 0;
  while (index < lines.length) {
    const line = lines[index] ?? '';
    const statement = statementOf(line);
    if (statement !== undefined && closingQuote(statement, 0) === NONE) {
      const end = holdsMetadata(statement) ? NONE : recordEnd(lines, index + 1);
      // What looks like a whole record further on could be text inside this open quote.
      if (end === NONE) break;
      index = end;
    } else {
      if (statement === undefined || !closesRecord(statement)) kept += line;
      index++;
    }
  }
  return kept + lines.slice(index).join('');
}
