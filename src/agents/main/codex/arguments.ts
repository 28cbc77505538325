import type { CodexRun, MacServer } from './records.ts';

interface Launch extends Pick<CodexRun, 'model' | 'resumeThread' | 'readOnly'> {
  dir: string;
  effort: string;
  answerFile: string;
  macServer: MacServer | null | undefined;
  /** The `AGENTS.md` of its folder counts. */
  withDocs: boolean;
}

export const looksLikeOption = (value: string): boolean => value.startsWith('-');

/**
 * The value. Throws when the CLI would take it for an option: ids come from stored files and from the page, and an
 * option could lift the sandbox.
 */
function plainValue(name: string, value: string): string {
  if (looksLikeOption(value)) throw new Error(`invalid ${name}`);
  return value;
}

/** The option for the tools of the owner's Mac. A JSON string is a TOML string too. */
function codexMacArgs({ command, args }: MacServer): string[] {
  const list = args.map((arg) => JSON.stringify(arg)).join(', ');
  return ['-c', `mcp_servers.zuv_mac={ command = ${JSON.stringify(command)}, args = [${list}] }`];
}

/** The arguments of the CLI. The prompt is not among them: the closing "-" makes the CLI read it from its input. */
export function codexArguments({
  model,
  resumeThread,
  readOnly,
  dir,
  effort,
  answerFile,
  macServer,
  withDocs,
}: Launch): string[] {
  return [
    'exec',
    // Behind "resume" the CLI refuses the sandbox.
    ...(readOnly ? ['--sandbox', 'read-only'] : ['--dangerously-bypass-approvals-and-sandbox']),
    ...(resumeThread ? ['resume'] : []),
    '--json',
    ...(macServer && !readOnly ? codexMacArgs(macServer) : []),
    ...(model ? ['--model', plainValue('model id', model)] : []),
    ...['-c', `model_reasoning_effort=${effort}`],
    ...(withDocs ? [] : ['-c', 'project_doc_max_bytes=0']),
    '--skip-git-repo-check',
    ...['-o', answerFile],
    ...(resumeThread ? [plainValue('thread id', resumeThread)] : ['--cd', plainValue('working folder', dir)]),
    '-',
  ];
}
