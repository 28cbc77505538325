// The only place that decides a Claude CLI's arguments. The prompt is never one: it goes to standard input.
import type { Effort } from '../../../accounts/main/effort/index.ts';
import type { ModelId } from '../../../accounts/records.ts';
import { LATER_TOOLS } from './foreground.ts';

export interface CompatArgs {
  /** The house's own id of the model. */
  id: string;
  settings: string;
  effort: boolean;
}

export interface ClaudeCall {
  model: ModelId;
  noTools?: 'read' | boolean;
  noMcp?: boolean;
  /** The file with what follows the CLI's own system prompt. */
  appendSysFile?: string;
  compat?: CompatArgs;
  /** The settings from `keyGuard`; a compatible house has its own. */
  settings?: string;
  /** What the agent's folder brings along has no say: the user has not let it in. */
  isForeign?: boolean;
  /** Work that it leaves in the background is followed. */
  followed?: boolean;
  /** The session to go on in. */
  resume?: string;
}

/** The effort is the owner's setting, never a caller's wish. */
type Levels = Pick<Effort, 'esfuerzoDe'>;

export const isClaudeModel = (model: unknown): model is ModelId =>
  typeof model === 'string' && model.startsWith('claude');

export function esfuerzoDeLaLlamada(levels: Levels, compat: CompatArgs | undefined, model: ModelId): string {
  return levels.esfuerzoDe(compat ? 'compat' : 'claude', model);
}

/** Keeps out the folder's settings, hooks, MCP servers and skills: nothing in it redirects a key or runs by itself. */
const ONLY_USER_SETTINGS = ['--setting-sources', 'user'];

function modelArgs({ model, compat, settings, isForeign }: ClaudeCall): string[] {
  if (compat) return ['--model', compat.id, '--settings', compat.settings, ...ONLY_USER_SETTINGS];
  return [
    ...(isClaudeModel(model) ? ['--model', model] : []),
    ...(settings ? ['--settings', settings] : []),
    ...(isForeign ? ONLY_USER_SETTINGS : []),
  ];
}

/**
 * Tools by which the CLI's sessions write to each other, those in the user's own terminals too, and nobody sees it.
 * Agents have the application for that.
 */
const PEER_TOOLS = ['ListAgents', 'SendMessage'];

const denied = (...tools: string[]): string[] => ['--disallowedTools', [...PEER_TOOLS, ...tools].join()];

/** `--tools` does not cover MCP tools, and one may send a mail. An older CLI knows only whole names. */
const MCP_TOOLS = ['mcp__mac', 'mcp__*'];

function toolArgs({ noTools, noMcp, followed }: Pick<ClaudeCall, 'noTools' | 'noMcp' | 'followed'>): string[] {
  const servers = noMcp ? MCP_TOOLS : ['mcp__mac'];
  if (noTools) return ['--tools', noTools === 'read' ? 'Read,Grep,Glob' : '', ...denied(...servers)];
  return denied(...(followed ? [] : LATER_TOOLS));
}

export function construyeArgs(levels: Levels, call: ClaudeCall): string[] {
  const { model, appendSysFile, compat, resume } = call;
  return [
    '-p',
    ...modelArgs(call),
    ...['--output-format', 'stream-json', '--verbose', '--dangerously-skip-permissions'],
    ...(compat?.effort === false ? [] : ['--effort', esfuerzoDeLaLlamada(levels, compat, model)]),
    ...(appendSysFile ? ['--append-system-prompt-file', appendSysFile] : []),
    ...toolArgs(call),
    ...(resume ? ['--resume', resume] : []),
  ];
}

/**
 * The arguments for a prompt that quotes what agents wrote: such a text could talk the model into using a tool, or have
 * it read the very secrets that were taken out of the prompt.
 */
export const textOnly = (settings: string): string[] => [
  '--settings',
  settings,
  ...ONLY_USER_SETTINGS,
  ...['--tools', '', '--disallowedTools', MCP_TOOLS.join()],
];

export function subtaskArgs(levels: Levels, model: ModelId): string[] {
  const effort = esfuerzoDeLaLlamada(levels, undefined, model);
  return ['-p', '--model', model, '--effort', effort, '--dangerously-skip-permissions'];
}

export function summarizerArgs(levels: Levels, model: ModelId): string[] {
  const effort = esfuerzoDeLaLlamada(levels, undefined, model);
  return ['-p', '--output-format', 'json', '--effort', effort, '--model', model];
}
