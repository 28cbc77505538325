// The standard output of one Codex child, read into progress labels and a report.
import { codexEventError } from '../../../accounts/failures/codex-events.ts';
import { attempt } from '../../../base/answer.ts';
import { type Fields, recordOf, textOf } from '../../../base/json.ts';
import { MiB } from '../../../base/sizes.ts';
import { cmdInvokes } from '../../commands.ts';
import { shownCommand } from '../../masking.ts';
import { createEventReader } from '../event-lines.ts';
import { createReadDirectives } from '../read-directives.ts';
import { createActionList } from './actions.ts';
import { looksLikeOption } from './arguments.ts';
import { askedCommand } from './asked-command.ts';
import { createErrorEvents } from './error-events.ts';
import type { StreamReport } from './records.ts';
import { NO_TOKENS, type Tokens, tokensIn, tokensSince } from './thread-tokens.ts';

/** Bytes: room for 262,144 characters of any script. A longer answer comes through the answer file. */
const LINE_MAX = MiB;
const LINE_HEAD = 256;
const LABEL_MAX = 40;
const ITEM_HEAD = /^\s*\{\s*"type"\s*:\s*"item\./;
const WORDS_ONLY_HEAD = /^\{"type":"item\.\w+","item":\{(?:"id":"[\w-]*",)?"type":"(?:reasoning|agent_message)"/;
const WORDS = ['reasoning', 'agent_message', 'todo_list'];

/** Hears what the stream tells. The failures of these functions are ignored. */
export interface StreamListener {
  /** `beside`: the commands that still run, too. */
  onLabel(label: string, beside: string[]): void;
  onTurnStarted(threadId: string | null): void;
  /** Hears the hashes of directives that the agent has only read. */
  onQuoted(hashes: string[]): void;
}

export interface CodexStream {
  push(chunk: Buffer): void;
  /** Whether the turn has told how it ended, and nothing has begun since. */
  isOver(): boolean;
  /** Ends the report, which stays as it is from here on. The listener hears nothing more. */
  close(): StreamReport & {
    lastMessage: string;
    /** A turn began, every line came whole, and none told how it ended. */
    leftOpen: boolean;
  };
}

const EDITING = 'Editing files';
const RECONNECTING = 'Reconnecting…';
/** What the CLI prints as a failure while it tries again: a count, or what it waits for, and then the reason. */
const TRYING_AGAIN = /^Reconnecting\.\.\.\s*([^(]*)/;

/**
 * `conceal` takes the run's own credentials out of a command, before the cut of its label can go through one. `earlier`
 * is what the thread had used before this turn.
 */
export function createCodexStream(
  listener: StreamListener,
  conceal: (text: string) => string,
  earlier: Tokens = NO_TOKENS,
): CodexStream {
  const actions = createActionList();
  const errors = createErrorEvents();
  const directives = createReadDirectives((hashes) => closed || attempt(() => listener.onQuoted(hashes)));
  const seen = {
    threadId: null as string | null,
    sawCompleted: false,
    usage: null as number | null,
    inputTokens: null as number | null,
    hadAction: false,
    claudeRan: false,
    lastMessage: '',
  };
  let sawTurn = false;
  let isOver = false;
  let sawLoss = false;
  let closed = false;
  let lastLabel = '';
  /** The last command. Each comes twice, at its start and at its end, and is masked once. */
  let command = { text: '', label: '', progress: 'Running a command' };
  let eventCount = 0;
  let openLineHead = '';
  let lostWords = false;

  function show(label: string): void {
    if (closed || label === lastLabel) return;
    lastLabel = label;
    const beside = actions.running().filter((other) => other !== label);
    attempt(() => listener.onLabel(label, beside));
  }

  function readCommand(item: Fields, completed: boolean): void {
    const text = askedCommand(textOf(item.command));
    if (text !== command.text) {
      const label = shownCommand(conceal(text), LABEL_MAX);
      command = { text, label, progress: label ? `Running: ${label}` : 'Running a command' };
      seen.claudeRan ||= cmdInvokes(text, 'claude');
    }
    if (completed) actions.completed(item.id, command.label && `ran ${command.label}`);
    else actions.started(item.id, command.progress);
    show(command.progress);
  }

  function readItem(item: Fields, completed: boolean): void {
    // A warning, such as that of a model which the CLI does not know yet.
    if (item.type === 'error') return;
    if (item.type === 'reasoning') {
      show('Thinking');
    } else if (item.type === 'agent_message') {
      if (lastLabel.startsWith(RECONNECTING)) show('Thinking');
      if (completed && typeof item.text === 'string') seen.lastMessage = item.text;
    } else {
      seen.hadAction = true;
      if (item.type === 'command_execution') {
        readCommand(item, completed);
      } else if (item.type === 'file_change') {
        if (completed) actions.completed(item.id, 'edited files');
        else actions.started(item.id, EDITING);
        show(EDITING);
      } else {
        actions.unlisted();
      }
    }
  }

  /** Notes the directives in an event. A call comes alone first, and then once more with what it gave. */
  function noteDirectives({ type, item }: Fields, line: string): void {
    if (type === 'item.started' || WORDS.includes(textOf(recordOf(item).type))) directives.said(line);
    else if (item) directives.read(line);
  }

  function readEvent(event: Fields, line: string): void {
    eventCount++;
    noteDirectives(event, line);
    if (event.item || event.type === 'turn.started') isOver = false;
    else if (event.type === 'turn.completed' || event.type === 'turn.failed') isOver = true;
    switch (event.type) {
      case 'item.started':
      case 'item.completed':
        readItem(recordOf(event.item), event.type === 'item.completed');
        break;
      case 'thread.started': {
        const id = event.thread_id;
        if (typeof id === 'string' && id && !looksLikeOption(id)) seen.threadId = id;
        break;
      }
      case 'turn.started':
        sawTurn = true;
        if (!closed) attempt(() => listener.onTurnStarted(seen.threadId));
        break;
      case 'turn.completed':
        seen.sawCompleted = true;
        if (event.usage) {
          const { input, fresh } = tokensSince(earlier, tokensIn(recordOf(event.usage)));
          Object.assign(seen, { inputTokens: input, usage: fresh });
        }
        break;
      default: {
        const failure = codexEventError(event);
        const tried = TRYING_AGAIN.exec(failure)?.[1];
        if (tried !== undefined) show(`${RECONNECTING} ${tried.slice(0, LABEL_MAX)}`.trim());
        else if (failure) errors.add(failure);
      }
    }
  }

  /** Notes a line that cannot be read. Unless its beginning shows mere words, it may have told of an action. */
  function lineLost(head: string): void {
    sawLoss = true;
    lostWords = WORDS_ONLY_HEAD.test(head);
    if (lostWords) return;
    seen.hadAction = true;
    actions.unlisted();
  }

  const reader = createEventReader(
    LINE_MAX,
    readEvent,
    lineLost,
    (piece) => lostWords || directives.readOn(piece.toString('latin1')),
  );

  return {
    push(chunk) {
      const start = chunk.lastIndexOf('\n') + 1;
      if (start > 0) openLineHead = '';
      if (openLineHead.length < LINE_HEAD) openLineHead += chunk.toString('latin1', start, start + LINE_HEAD);
      reader.push(chunk);
    },
    isOver: () => isOver,
    close() {
      closed = true;
      const countBefore = eventCount;
      reader.end();
      if (eventCount === countBefore && openLineHead) {
        sawLoss = true;
        if (ITEM_HEAD.test(openLineHead)) lineLost(openLineHead);
      }
      const failures = errors.kept();
      const leftOpen = sawTurn && !seen.sawCompleted && !sawLoss && failures.eventosError.length === 0;
      // The CLI ends with its turn, and takes along what still runs. Before that, whoever ended it knows.
      const notDone = seen.sawCompleted ? actions.running() : [];
      return { ...seen, ...failures, leftOpen, notDone, actions: actions.close(!seen.sawCompleted) };
    },
  };
}
