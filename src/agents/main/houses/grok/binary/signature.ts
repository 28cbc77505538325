// On macOS the program proves by its signature that xAI made it. Nothing else there or elsewhere does.
import { attemptAsync } from '../../../../../base/answer.ts';
import { outputOf } from '../../../../../base/main/output.ts';
import { waits } from '../../../../waits.ts';
import type { GrokPorts } from '../parts.ts';

export const XAI_TEAM_ID = '5Y6N3AJ54S';
const XAI_SIGNING_AUTHORITY = `Developer ID Application: X.AI Corporation (${XAI_TEAM_ID})`;
const IDENTIFIER = 'xai-grok-pager';
/**
 * Joined by `and`, so one check demands Apple's chain, this identifier and this team together.
 */
const XAI_DESIGNATED_REQUIREMENT = [
  `anchor apple generic and identifier "${IDENTIFIER}"`,
  `certificate leaf[subject.OU] = "${XAI_TEAM_ID}"`,
].join(' and ');

/**
 * Compares whole trimmed lines, in whatever order they come: `Identifier=xai-grok-pager-2` would
 * not pass for `Identifier=xai-grok-pager`.
 */
export function parseXaiMacSignatureOutput(output: string): boolean {
  const lines = output.split(/\r?\n/).map((line) => line.trim());
  return [`Authority=${XAI_SIGNING_AUTHORITY}`, `TeamIdentifier=${XAI_TEAM_ID}`, `Identifier=${IDENTIFIER}`].every(
    (line) => lines.includes(line),
  );
}

/** Whether xAI has signed the file. True on any system but macOS. Never rejects. */
export async function verifyXaiMacSignature(
  { platform, clock, spawn }: Pick<GrokPorts['services'], 'platform' | 'clock' | 'spawn'>,
  file: string,
): Promise<boolean> {
  if (platform !== 'darwin') return true;
  const codesign = async (...args: string[]) => {
    const child = spawn('/usr/bin/codesign', [...args, file], { stdio: ['ignore', 'pipe', 'pipe'] });
    const { code, stdout, stderr } = await outputOf(clock, child, { timeoutMs: waits.grokSignature });
    // Both streams are joined because `codesign` prints its details to stderr. A non-zero exit
    // gives undefined, which is distinct from a success that printed nothing.
    return code === 0 ? `${stdout.text}\n${stderr.text}` : undefined;
  };
  // The file is verified first and its details are read only if that passes. A failed second run
  // becomes an empty text, which lacks the three lines, and a process that cannot start gives
  // undefined; both end as false.
  const isGenuine = await attemptAsync(async () => {
    if ((await codesign('--verify', '--strict', `-R=${XAI_DESIGNATED_REQUIREMENT}`)) === undefined) return false;
    return parseXaiMacSignatureOutput((await codesign('-d', '--verbose=4')) ?? '');
  });
  return isGenuine === true;
}
