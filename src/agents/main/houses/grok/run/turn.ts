// One headless turn of the Grok CLI.
import { attempt, messageOf } from '../../../../../base/answer.ts';
import { parseJson, recordOf, textOf } from '../../../../../base/json.ts';
import { SIGN } from '../../../../directives.ts';
import { waits } from '../../../../waits.ts';
import { createReadDirectives } from '../../../read-directives.ts';
import type {
  ExecOptions,
  GrokBinary,
  GrokExec,
  GrokHome,
  GrokPorts,
  GrokProvider,
  GrokTurn,
  GrokTurnResult,
  OnChild,
  PrivateFiles,
} from '../parts.ts';
import { UNTRUSTED } from './exec.ts';
import { createPromptFiles, type PromptFile } from './prompt-file.ts';
import { parseHeadlessResult } from './result.ts';

const EFFORT_LEVELS = ['low', 'medium', 'high', 'xhigh'];

const MAC_NOTE =
  "The owner's Mac files are reachable through the «mac» integration: find its tools with search_tool (they start " +
  'with mac__, e.g. mac__mac_info) and call them with use_tool.';

/**
 * A read-only turn gets both halves: the sandbox stops writes, and the named tools and subagents
 * are taken away. MAC_NOTE speaks of two of these tools, which fits because runCli never sets
 * hasMac for such a turn.
 */
const READ_ONLY = ['--sandbox', 'read-only', '--disallowed-tools', 'search_tool,use_tool,Agent', '--no-subagents'];

const STOPPED: GrokTurnResult = { text: '', tokens: 0, aborted: true };

/**
 * 'max' becomes 'xhigh', the last entry of the list. Any level outside the list becomes 'high', so
 * the CLI gets none but the four listed words.
 */
export function normalizeGrokEffort(level: string): string {
  if (level === 'max') return 'xhigh';
  return EFFORT_LEVELS.includes(level) ? level : 'high';
}

/**
 * The prompt file is named by descriptor number: /dev/fd/3 is the fourth entry of the stdio list
 * in runCli, counted from zero. Moving the descriptor there means changing the path here.
 */
function argumentsOf({ modelId, effort, readOnly, rules }: GrokTurn, hasMac: boolean): string[] {
  const model = modelId.replace(/^grok:/, '');
  // Empty parts are dropped before joining, so no stray blank lines appear, and with neither rules
  // nor a Mac the --rules argument is left out.
  const added = [rules, hasMac ? MAC_NOTE : ''].filter((text) => text !== '').join('\n\n');
  return [
    ...['--prompt-file', '/dev/fd/3', '--output-format', 'streaming-json'],
    ...(model ? ['--model', model] : []),
    ...['--effort', normalizeGrokEffort(effort)],
    // Nobody sees a question that a headless run asks.
    '--always-approve',
    ...(readOnly ? READ_ONLY : []),
    // No argument can hold a NUL.
    ...(added ? ['--rules', added.replaceAll('\0', '')] : []),
  ];
}

/**
 * Reads in each line of the program whether the turn has ended, and its directives. Of a call, only its title is known
 * to be the agent's own.
 */
function lineReader({ onQuoted }: GrokTurn): Required<Pick<ExecOptions, 'compactStream' | 'isOver'>> {
  const directives = createReadDirectives((hashes) => attempt(() => onQuoted(hashes)));
  let isOver = false;
  return {
    isOver: () => isOver,
    compactStream(line) {
      // Parsing is spared for lines that can hold neither a directive nor the end. The text test
      // is only a filter: a line that merely quotes "end" is parsed, and its type then decides.
      const { type, title } = line.includes(SIGN) || line.includes('"end"') ? recordOf(parseJson(line)) : {};
      // This follows the latest line and does not latch: another line after the end event sets it
      // back to false.
      isOver = type === 'end';
      if (type !== 'tool_call') return;
      directives.said(textOf(title));
      directives.read(line);
    },
  };
}

function resultOrFailureIn(output: string): GrokTurnResult {
  try {
    return parseHeadlessResult(output);
  } catch (failure) {
    return recordOf(failure);
  }
}

/** What a failed run tells all the same: what its agent had done. After its last word, it has not failed at all. */
function resultDespite(failure: unknown): GrokTurnResult {
  const { stdout, code, hadAction: isKnown } = recordOf(failure);
  // A failure that already carries hadAction, as one thrown while parsing the result may, has been
  // judged, so it passes on unchanged.
  if (isKnown !== undefined) throw failure;
  const output = textOf(stdout).trim();
  const found = output ? resultOrFailureIn(output) : {};
  const hasEnded = found.hadAction !== undefined && found.safeToReplay === undefined;
  // It did not exit by itself: it was killed, or hung until its time ran out.
  if (hasEnded && typeof code !== 'number') return found;
  // Without evidence the cautious answer holds: empty output gives hadAction true and safeToReplay
  // false. If the output shows hadAction false and says nothing of replay, safeToReplay becomes
  // true.
  const { actions = [], hadAction = true, safeToReplay = !hadAction } = found;
  const evidence = { ...found, actions: [...new Set(actions)], hadAction, safeToReplay };
  throw Object.assign(failure instanceof Error ? failure : new Error(messageOf(failure)), evidence);
}

export function createGrokRun(
  { services }: GrokPorts,
  home: GrokHome,
  files: PrivateFiles,
  binary: GrokBinary,
  exec: GrokExec,
): GrokProvider['run'] {
  const writePrompt = createPromptFiles(services.fs, home, files);

  async function runCli(turn: GrokTurn, prompt: PromptFile, onAgent: OnChild): Promise<GrokTurnResult> {
    // A read-only turn does not even ask for the Mac. The answer decides both the note in the
    // rules and the environment variable, so the two agree.
    const hasMac = !turn.readOnly && binary._aseguraMac();
    if (turn.isAborted()) return STOPPED;
    const descriptor = await prompt.open();
    const trustedLaunch = await binary.turnLaunch();
    // The turn may have been aborted during the two waits above. The launch never reaches exec
    // then, so it is cleaned up here. Testing this before the trust check makes an aborted turn
    // end as stopped, not as an error.
    if (turn.isAborted()) {
      trustedLaunch?.cleanup();
      return STOPPED;
    }
    if (!trustedLaunch) throw new Error(UNTRUSTED);
    const { stdout } = await exec(home.bin, argumentsOf(turn, hasMac), {
      trustedLaunch,
      ...lineReader(turn),
      cwd: turn.cwd || home.home,
      env: home.env({ GROK_CLAUDE_MCPS_ENABLED: String(hasMac) }),
      spawnOptions: { stdio: ['pipe', 'pipe', 'pipe', descriptor] },
      timeoutMs: waits.grokTurn,
      idleTimeoutMs: waits.grokTurnSilence,
      onChild: onAgent,
      onOutput: () => void attempt(turn.onActivity),
    });
    return parseHeadlessResult(stdout);
  }

  return async (turn) => {
    if (turn.isAborted()) return STOPPED;
    let hasStarted = false;
    let prompt: PromptFile | undefined;
    try {
      const installed = await binary
        .ensureInstalled(turn.onStage, turn.onChild, turn.isAborted)
        .finally(() => turn.onStage?.(''));
      if ('aborted' in installed || turn.isAborted()) return STOPPED;
      prompt = writePrompt(turn.prompt);
      return await runCli(turn, prompt, (agent) => {
        // Node leaves pid undefined when a spawn fails, so such a child does not count as started
        // and its failure stays replayable.
        hasStarted = agent.pid !== undefined;
        turn.onChild(agent);
      });
    } catch (failure) {
      if (hasStarted) return resultDespite(failure);
      // Nothing was done, whatever was missing for it.
      throw Object.assign(failure as Error, { hadAction: false, safeToReplay: true });
    } finally {
      // This runs on success, failure and abort alike. The prompt is undefined if the turn ended
      // before it was written.
      prompt?.remove();
    }
  };
}
