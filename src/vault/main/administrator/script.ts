// What is handed to the elevated shell: the path of a script alone, never the command.

import { shellWord } from '../../../base/paths.ts';

interface Command {
  /** As the agent wrote it. */
  text: string;
  workFolder: string;
  output: string;
}

/** The command gets no input: where no password is asked for, that would still hold it. */
export const runnerScript = ({ text, workFolder, output }: Command) => `#!/bin/sh
umask 077
export PATH=/usr/bin:/bin:/usr/sbin:/sbin
cd ${shellWord(workFolder)} 2>/dev/null
{
${text}
} </dev/null >${shellWord(output)} 2>&1
`;

/** For AppleScript, which shows the dialog. */
export function dialogStatement(script: string): string {
  const line = `/bin/sh ${shellWord(script)}`.replace(/[\\"]/g, '\\$&');
  return `do shell script "${line}" with administrator privileges`;
}
