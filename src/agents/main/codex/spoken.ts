// The CLI's standard error holds its log beside what it says. The log tells of errands of its own (the list of models,
// its tools' servers, files that it could not write) and quotes what tools printed. None of that is why a turn failed.
import { withoutDiagnosticRecords } from '../../../accounts/failures/codex-slow-statements.ts';

const LOG_LINE = /^(?:\d{4}-\d\d-\d\dT[\d:.]+Z\s+[A-Z]+\s+\w+:[:\s]|warning:)/i;
/** Finds the log's words about the sign-in. The event tells that it was not renewed, only the log why. */
const OF_SIGN_IN = /\sERROR\s+codex_login:/;

/** What the CLI says, without its log. `cut`: the front of the text was discarded. */
export function spokenIn(stderr: string, cut: boolean): string {
  const lines = withoutDiagnosticRecords(stderr, cut).split(/(?<=\n)/);
  return lines.filter((line) => !LOG_LINE.test(line) || OF_SIGN_IN.test(line)).join('');
}
