// What is handed to the elevated shell: the path of a script alone, never the command.

import { shellWord } from '../../../base/paths.ts';

interface Command {
  /** The command as the agent wrote it. */
  text: string;
  workFolder: string;
  output: string;
}

/** The script that runs a command. That gets no input, which would hold the password where none is asked for. */
export const runnerScript = ({ text, workFolder, output }: Command) => `#!/bin/sh
umask 077
export PATH=/usr/bin:/bin:/usr/sbin:/sbin
cd ${shellWord(workFolder)} 2>/dev/null
{
${text}
} </dev/null >${shellWord(output)} 2>&1
`;

/** The statement for AppleScript, which shows the dialog. */
export function dialogStatement(script: string): string {
  const line = `/bin/sh ${shellWord(script)}`.replace(/[\\"]/g, '\\$&');
  return `do shell script "${line}" with administrator privileges`;
}
