// The standard output of one Codex child, read into progress labels and a report.
import { codexEventError } from '../../../accounts/failures/codex-events.ts';
import { attempt } from '../../../base/answer.ts';
import { type Fields, recordOf } from '../../../base/json.ts';
import { MiB } from '../../../base/sizes.ts';
import { cmdInvokes } from '../../commands.ts';
import { shownCommand } from '../../masking.ts';
import { createEventReader } from '../event-lines.ts';
import { createActionList } from './actions.ts';
import { looksLikeOption } from './arguments.ts';
import { createErrorEvents } from './error-events.ts';
import type { StreamReport } from './records.ts';

/** Bytes: room for 262,144 characters of any script. A longer answer comes through the answer file. */
const LINE_MAX = MiB;
const LINE_HEAD = 256;
const LABEL_MAX = 40;
const ITEM_HEAD = /^\s*\{\s*"type"\s*:\s*"item\./;
const WORDS_ONLY_HEAD = /^\{"type":"item\.\w+","item":\{(?:"id":"[\w-]*",)?"type":"(?:reasoning|agent_message)"/;

/** Their failures are ignored. */
export interface StreamListener {
  onLabel(label: string): void;
  onTurnStarted(threadId: string | null): void;
}

export interface CodexStream {
  push(chunk: Buffer): void;
  /** From here on the listener hears nothing and the report stays as it is. */
  close(): StreamReport & { lastMessage: string };
}

const isNumber = (value: unknown): value is number => Number.isFinite(value);

const countOf = (value: unknown): number => (isNumber(value) ? Math.max(0, value) : 0);

function usageOf({ input_tokens, cached_input_tokens, output_tokens }: Fields) {
  return {
    inputTokens: isNumber(input_tokens) ? countOf(input_tokens) : null,
    usage: Math.max(0, countOf(input_tokens) - countOf(cached_input_tokens)) + countOf(output_tokens),
  };
}

/** `conceal` takes the run's own credentials out of a command, before the cut of its label can go through one. */
export function createCodexStream(listener: StreamListener, conceal: (text: string) => string): CodexStream {
  const actions = createActionList();
  const errors = createErrorEvents();
  const seen = {
    threadId: null as string | null,
    sawCompleted: false,
    usage: null as number | null,
    inputTokens: null as number | null,
    hadAction: false,
    claudeRan: false,
    lastMessage: '',
  };
  let closed = false;
  let lastLabel = '';
  /** A command comes twice, at its start and at its end, and is masked once. */
  let command = { text: '', label: '', progress: 'Running a command' };
  let eventCount = 0;
  let openLineHead = '';

  function show(label: string): void {
    if (closed || label === lastLabel) return;
    lastLabel = label;
    attempt(() => listener.onLabel(label));
  }

  function readCommand(item: Fields, completed: boolean): void {
    const text = typeof item.command === 'string' ? item.command : '';
    if (text !== command.text) {
      const label = shownCommand(conceal(text), LABEL_MAX);
      command = { text, label, progress: label ? `Running: ${label}` : 'Running a command' };
      seen.claudeRan ||= cmdInvokes(text, 'claude');
    }
    if (completed) actions.commandCompleted(command.label);
    else actions.commandStarted();
    show(command.progress);
  }

  function readItem(item: Fields, completed: boolean): void {
    if (item.type === 'reasoning') {
      show('Thinking');
    } else if (item.type === 'agent_message') {
      if (completed && typeof item.text === 'string') seen.lastMessage = item.text;
    } else {
      seen.hadAction = true;
      if (item.type === 'command_execution') {
        readCommand(item, completed);
      } else if (item.type === 'file_change') {
        if (completed) actions.filesChanged();
        show('Editing files');
      } else {
        actions.unlisted();
      }
    }
  }

  function readEvent(event: Fields): void {
    eventCount++;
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
        if (!closed) attempt(() => listener.onTurnStarted(seen.threadId));
        break;
      case 'turn.completed':
        seen.sawCompleted = true;
        if (event.usage) Object.assign(seen, usageOf(recordOf(event.usage)));
        break;
      default: {
        const failure = codexEventError(event);
        if (failure) errors.add(failure);
      }
    }
  }

  /** A line that cannot be read may have told of an action, unless its beginning shows that it held only words. */
  function lineLost(head: string): void {
    if (WORDS_ONLY_HEAD.test(head)) return;
    seen.hadAction = true;
    actions.unlisted();
  }

  const reader = createEventReader(LINE_MAX, readEvent, lineLost);

  return {
    push(chunk) {
      const start = chunk.lastIndexOf('\n') + 1;
      if (start > 0) openLineHead = '';
      if (openLineHead.length < LINE_HEAD) openLineHead += chunk.toString('latin1', start, start + LINE_HEAD);
      reader.push(chunk);
    },
    close() {
      closed = true;
      const countBefore = eventCount;
      reader.end();
      if (eventCount === countBefore && ITEM_HEAD.test(openLineHead)) lineLost(openLineHead);
      return { ...seen, ...errors.kept(), actions: [...actions.close()] };
    },
  };
}
