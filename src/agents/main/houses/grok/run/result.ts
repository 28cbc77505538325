// What a turn's output says: its answer, its tokens, and whether the agent can have done anything.
import { type Fields, firstText, isRecord, numberOf, parseJson, recordOf, textOf } from '../../../../../base/json.ts';
import { shownCommand } from '../../../../masking.ts';
import { asUnfinished } from '../../../../unfinished.ts';
import type { GrokTurnResult } from '../parts.ts';
import { grokFailureMessage } from '../wording.ts';
import { asText } from './compaction.ts';
import type { KeptOutput } from './output.ts';
import { shownTokensOf, tokensOfStream, totalOf } from './usage.ts';

const EVENT_TYPES = ['text', 'tool_call', 'thought', 'available_commands', 'usage', 'end', 'error'];
const READING_KINDS = ['read', 'search', 'list', 'grep', 'glob'];
const READING_TOOLS = [
  ...['read_file', 'readfile', 'list_directory', 'list_dir', 'list_files'],
  ...['glob', 'grep', 'search', 'search_files'],
];
const ACTION_MAX = 80;

/** Nobody may repeat a turn of which it is not certain that it did nothing. */
const UNPROVEN = { hadAction: true, safeToReplay: false };

const isEnd = (event: Fields | undefined) => event?.type === 'end';
const isToolCall = ({ type }: Fields) => type === 'tool_call';
const wordsOf = ({ type, data }: Fields) => (type === 'text' ? textOf(data) : '');
const isBlank = (text: string) => text.trim() === '';

const failureWith = (message: string, evidence: GrokTurnResult) => Object.assign(new Error(message), evidence);

/** The answer is what the agent wrote after its last tool call: what it said before was seen while it worked. */
export function grokTextoFinal(events: Fields[]): string {
  const segments = [''];
  for (const event of events) {
    const segment = segments.at(-1) ?? '';
    if (!isToolCall(event)) segments[segments.length - 1] = segment + wordsOf(event);
    else if (!isBlank(segment)) segments.push('');
  }
  const answer = segments.at(-1) ?? '';
  const earlier = segments.slice(0, -1).join('');
  return isBlank(answer) || earlier.includes('@@ZUV:') ? earlier + answer : answer;
}

/** How the user reads of a call. A title can be the command that was run, with a password in it. */
function nameOfCall({ toolName, title }: Fields): string {
  return toolName ? asText(toolName).slice(0, ACTION_MAX) : shownCommand(asText(title || ''), ACTION_MAX) || 'tool';
}

function onlyReads(call: Fields): boolean {
  const kind = asText(call.kind || '').toLowerCase();
  return READING_KINDS.includes(kind) && READING_TOOLS.includes(nameOfCall(call).toLowerCase());
}

/** The models that took part, by records of what each was used for. */
function modelsIn(usages: unknown[], modelEvidence: string) {
  const wasUsed = (use: unknown) => {
    const { modelCalls, outputTokens } = recordOf(use);
    return numberOf(modelCalls) > 0 || numberOf(outputTokens) > 0;
  };
  const uses = usages.flatMap((usage) => Object.entries(recordOf(usage)));
  const modelObservations = [...new Set(uses.filter(([, use]) => wasUsed(use)).map(([model]) => model))];
  const [first, ...others] = modelObservations;
  return first === undefined
    ? {}
    : { modelObserved: others.length === 0 ? first : null, modelObservations, modelEvidence };
}

function isUnderstood(event: Fields): boolean {
  return EVENT_TYPES.includes(textOf(event.type)) && (event.type !== 'text' || typeof event.data === 'string');
}

/** What the agent did. When its turn was cut, nobody knows whether the calls of its last words had ended. */
function actionsIn(events: Fields[], isCut: boolean): string[] {
  const lastWord = isCut ? events.findLastIndex(({ type }) => type === 'text' || type === 'thought') : events.length;
  return events.flatMap((event, at) => {
    if (!isToolCall(event) || onlyReads(event)) return [];
    return at > lastWord ? asUnfinished(nameOfCall(event)) : nameOfCall(event);
  });
}

function resultOfStream(lines: unknown[]): GrokTurnResult {
  const events = lines.filter(isRecord);
  const ends = events.filter(isEnd);
  const evidence = {
    text: events.map(wordsOf).join(''),
    tokens: tokensOfStream(events),
    actions: actionsIn(events, ends.length === 0),
    ...modelsIn(
      ends.map(({ modelUsage }) => modelUsage),
      'end.modelUsage',
    ),
  };
  if (events.length < lines.length)
    throw failureWith('Grok returned incomplete structured telemetry', { ...evidence, ...UNPROVEN });

  const isWhole = ends.length === 1 && isEnd(events.at(-1)) && events.every(isUnderstood);
  const hadAction = !isWhole || evidence.actions.length > 0;
  const failure = events.findLast(({ type }) => type === 'error');
  if (failure) throw failureWith(grokFailureMessage(failure), { ...evidence, hadAction, safeToReplay: !hadAction });
  return { ...evidence, text: grokTextoFinal(events), hadAction, ...(isWhole ? {} : { safeToReplay: false }) };
}

function nameOfEntry(entry: unknown): string {
  const { toolName, function: called, name, title } = recordOf(entry);
  const said = typeof entry === 'string' ? entry : toolName || recordOf(called).name || name || title || 'tool';
  return shownCommand(asText(said), ACTION_MAX) || 'tool';
}

/** The result of an output that is one JSON document. It tells the answer, but not all that happened. */
function resultOfDocument(document: unknown): GrokTurnResult {
  if (!isRecord(document)) throw failureWith('Grok returned invalid structured telemetry', UNPROVEN);
  const { text, result, response, modelUsage, usage } = document;
  const models = modelsIn([modelUsage], 'result.modelUsage');
  const calls = [document.actions, document.tool_calls, document.tool_use].filter((value) => value !== undefined);
  if (calls.length > 0) {
    const actions = calls.flat().map(nameOfEntry);
    return { text: firstText(text, result, response), tokens: 0, actions, ...models, ...UNPROVEN };
  }
  const answer = [text, result, response].find((value) => typeof value === 'string');
  const { totalTokens, total_tokens } = recordOf(usage);
  const counted = { usage: { ...recordOf(usage), total_tokens: totalTokens ?? total_tokens } };
  const evidence = { tokens: shownTokensOf(counted) ?? totalOf(counted) ?? 0, actions: [], ...models, ...UNPROVEN };
  if (answer === undefined) throw failureWith('Grok returned unknown structured output', evidence);
  return { text: answer, ...evidence };
}

/** Reads a turn's output. Throws an error with the same members when the turn failed, or the output is not sound. */
export function parseHeadlessResult(output: string): GrokTurnResult {
  const text = output.trim();
  const document = parseJson(text);
  if (isRecord(document) && typeof document.type === 'string') return resultOfStream([document]);
  if (document !== undefined) return resultOfDocument(document);
  const lines = text.split('\n').filter((line) => !isBlank(line));
  const events = lines.map(parseJson);
  const isPlain = !/^[[{]/.test(text) && events.every((event) => event === undefined);
  return isPlain ? { text, tokens: 0, actions: [], ...UNPROVEN } : resultOfStream(events);
}

/**
 * Why a run failed: by its last `error` event, since standard error may hold mere remarks, else by what it said outside
 * of a stream.
 */
export function reasonIn({ stdout, stderr }: Pick<KeptOutput, 'stdout' | 'stderr'>): unknown {
  const events = stdout.split('\n').map(parseJson).filter(isRecord);
  const message = stderr.trim() || events.length > 0 ? stderr : stdout;
  return events.findLast(({ type }) => type === 'error') ?? { message };
}
