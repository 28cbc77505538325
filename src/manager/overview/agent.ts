// What the overview says of one open agent.
import { _trimWords } from '../../base/prose.ts';
import type { Asked, ConversationIndexEntry } from '../../conversations/records.ts';
import { isQuestionLine } from '../../outcome/pauses/texts.ts';
import { runTaskText } from '../../outcome/running-task.ts';

export interface Agent {
  /** Null for an empty panel. */
  convId: string | null;
  /** Its record; none when the chat is gone too. */
  chat: ConversationIndexEntry | undefined;
  isWorking: boolean;
  /** Why it rests between two tries of its task, and when the next one comes, or why its turn has not begun. */
  rest?: { reason: string; next: string };
  /** What the running turn does, and the models that it has reached. */
  status?: string;
  turnModels?: string[] | null;
  /** The titles of the board's cards that it has under way. */
  owed: string[];
  /** What its cards ask the user. */
  asked: Asked[];
  /** Its newest done line. */
  line: { key: string; isGreen: boolean };
  /** The name of the model that its next turn takes. */
  nextModel: string;
}

export interface Task {
  look: 'busy' | 'err' | 'wait' | 'owed' | 'line' | 'none';
  /** Stands before the text. */
  sign?: '⚠' | '↻' | '⏳' | '▶';
  text: string;
  /** The whole of a text that was cut. */
  full?: string;
}

export interface AgentRow {
  /** Null also for a chat that is gone. */
  convId: string | null;
  dot: 'busy' | 'err' | 'avail';
  name: string;
  models: string;
  task: Task;
  line: Agent['line'];
}

const WORKING = 'Trabajando';
const STOPPED = 'detenido — tarea sin terminar';
const WAITING = 'en espera (tokens/conexión)';
const ASKS = 'esperando tu respuesta';
const BOARD_TASK = 'tarea del tablero';
const NO_TITLE = 'Chat';
const EMPTY = 'Agente vacío';
const NOTHING = '—';

const hasFailed = ({ state, lastError }: ConversationIndexEntry) =>
  state === 'stopped' || state === 'errored' || Boolean(lastError);

const hasState = ({ state }: ConversationIndexEntry) => Boolean(state) && state !== 'clear';

function cut(look: Task['look'], sign: Task['sign'], full: string, words: number): Task {
  return { look, sign, text: _trimWords(full, words), full };
}

/** Shows the first of these, and how many others there are. */
function firstOf(sign: Task['sign'], [first = '', ...others]: string[], words: number): Task {
  const task = cut('owed', sign, first, words);
  return others.length > 0 ? { ...task, text: `${task.text} (+${others.length})` } : task;
}

/**
 * What it asks the user, the newest first: his next answer there is for that. A count that stands still waits for him,
 * too, and has no words for it.
 */
function questionsOf({ chat, asked }: Agent): string[] {
  const questions = [chat?.question ?? [], asked].flat().sort((a, b) => b.at - a.at);
  return questions.length === 0 && chat?.waitingForUser ? [ASKS] : questions.map(({ text }) => text);
}

/** What its last line tells. That of a question stays when its card is gone, or done. */
function toldBy({ chat }: Agent): string {
  const line = chat?.lastSummary ?? '';
  return isQuestionLine(line) ? '' : line;
}

const asksUser = (agent: Agent) => questionsOf(agent).length > 0;

/**
 * What an agent that rests shows. The time comes first: a long reason has no end here. One that fails again and again
 * is an error.
 */
function restTask({ reason, next }: NonNullable<Agent['rest']>, look: Task['look'], sign: Task['sign']): Task {
  return cut(look, sign, next ? `${next} · ${reason}` : reason, 14);
}

/** What an agent shows that it does: the first of these that holds. */
function taskOf(agent: Agent, now: number): Task {
  const { chat, isWorking, status, owed, rest } = agent;
  const questions = questionsOf(agent);
  const asks = questions.length > 0 ? firstOf('⏳', questions, 30) : undefined;
  if (isWorking && rest) return restTask(rest, 'wait', '⏳');
  // Its row tells anyway that it works.
  if (isWorking) return asks ?? cut('busy', undefined, status || WORKING, 6);
  if (chat?.state === 'stopped') return { look: 'err', sign: '⚠', text: STOPPED };
  if (rest) return restTask(rest, chat?.reintentando ? 'err' : 'wait', '↻');
  if (chat?.reintentando) return cut('err', '↻', chat.reintentando, 7);
  if (chat && hasFailed(chat)) return cut('err', '⚠', chat.lastError || 'error', 7);
  if (chat?.state === 'waiting') return { look: 'wait', sign: '⏳', text: WAITING };
  if (asks) return asks;
  if (chat?.runningTask) return { look: 'owed', sign: '⏳', text: runTaskText(chat.runningTask, now) };
  if (owed.length > 0)
    return firstOf(
      '▶',
      owed.map((title) => title || BOARD_TASK),
      6,
    );
  return toldBy(agent) ? { look: 'line', text: toldBy(agent) } : { look: 'none', text: NOTHING };
}

/** The models that it really used. Only an agent that never ran has the one that it will use. */
function modelsOf({ chat, isWorking, turnModels, nextModel }: Agent): string {
  const used = isWorking ? turnModels : chat?.lastModels;
  if (used?.length) return used.join(' + ');
  const hasRun = chat && (chat.lastSummary || hasFailed(chat) || hasState(chat));
  return hasRun ? NOTHING : nextModel;
}

export function rowOf(agent: Agent, now: number): AgentRow {
  const { convId, chat, isWorking, rest, line } = agent;
  const atRest = chat && !isWorking && hasFailed(chat) ? 'err' : 'avail';
  return {
    convId: chat ? convId : null,
    dot: isWorking && !rest ? 'busy' : atRest,
    name: chat ? chat.title || NO_TITLE : EMPTY,
    models: modelsOf(agent),
    task: taskOf(agent, now),
    line,
  };
}

/** Whether it left something for the user to confirm or to answer, or has something under way. */
export function isOrange(agent: Agent): boolean {
  const { chat, isWorking, owed, line } = agent;
  if (isWorking || !chat || hasFailed(chat)) return false;
  const isOpen = asksUser(agent) || chat.runningTask || owed.length > 0;
  return Boolean(isOpen || (toldBy(agent) && !line.isGreen));
}

export function hasNews(agent: Agent): boolean {
  const { chat, isWorking, owed, rest } = agent;
  if (isWorking || owed.length > 0 || rest || asksUser(agent)) return true;
  return Boolean(chat && (hasState(chat) || chat.lastError || chat.runningTask || toldBy(agent)));
}

/** Whether it waits for somebody or something, so its workspace does not rest. */
export function isPending(agent: Agent): boolean {
  const { chat, isWorking, rest, owed } = agent;
  if (isWorking || rest || owed.length > 0 || asksUser(agent)) return true;
  return Boolean(chat && (hasState(chat) || chat.pendingContinue || chat.runningTask));
}
