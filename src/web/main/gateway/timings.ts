// The stages of an input and of a look at the page, measured for the diagnostics.
import type { InputSteps } from '../ports.ts';
import type { Row, StageDiagnostics } from './diagnostics.ts';
import { HttpFailure } from './failure.ts';
import type { Visit } from './requests.ts';
import type { State } from './snapshots.ts';
import type { Stream } from './stream.ts';

export interface CommandTiming {
  /** Notes that the request is in order, and goes to the journal now. */
  accept(): void;
  /** The same steps, each with its time. */
  around<Result>(steps: InputSteps<Result>): InputSteps<Result>;
}

/** Ends a stage of the view, and begins the next. */
export type Lap = (stage: 'capture' | 'sanitize' | 'encode') => void;

function timingOf(row: Row<'command'>, now: () => number): CommandTiming {
  async function add<Result>(stage: 'validate' | 'dispatch', step: () => Promise<Result>): Promise<Result> {
    const from = now();
    try {
      return await step();
    } finally {
      row[stage] = Math.max(row[stage], 0) + now() - from;
    }
  }

  const acceptedAt = () => row.start + row.body;
  return {
    accept() {
      row.body = now() - row.start;
    },
    around: ({ validate, act, save }) => ({
      validate(input) {
        if (row.prevalidate < 0) row.prevalidate = now() - acceptedAt();
        return add('validate', () => validate(input));
      },
      act: (input) => add('dispatch', () => act(input)),
      save: save && (() => add('dispatch', save)),
    }),
  };
}

/** Does the work of an input, and tells how long each stage took once it was in order. */
export async function timeCommand<Answer>(
  diagnostics: StageDiagnostics | undefined,
  { response }: Visit,
  isSignedIn: () => boolean,
  work: (timing?: CommandTiming) => Promise<Answer>,
): Promise<Answer> {
  const row = diagnostics?.begin('command');
  if (!diagnostics || !row) return work();

  function tell(status: number): void {
    if (!diagnostics || !row || row.body < 0) return;
    row.journal = diagnostics.now() - row.start - row.body;
    const told = diagnostics.command(row, status);
    if (told) response.setHeader('Server-Timing', told);
  }

  try {
    const answer = await work(timingOf(row, diagnostics.now));
    tell(200);
    return answer;
  } catch (failure) {
    if (isSignedIn()) tell(failure instanceof HttpFailure ? failure.status : 500);
    throw failure;
  }
}

/** Measures one look at the page for everybody who watches; nothing without diagnostics. */
export function timeView(diagnostics: StageDiagnostics | undefined, clients: number) {
  const row = diagnostics?.begin('view');
  if (!diagnostics || !row) return undefined;
  const { now, record } = diagnostics;
  row.clients = clients;
  let since = row.start;
  const lap: Lap = (stage) => {
    row[stage] = now() - since;
    since = now();
  };
  return {
    lap,
    measure(state: State): void {
      const from = now();
      for (const piece of state) {
        row.length += Buffer.from(piece).toString().length;
        row.bytes += piece.length;
      }
      row.count = now() - from;
    },
    tell(stream: Stream, state: State): void {
      row.backlogBefore = Math.max(row.backlogBefore, stream.backlog());
      if (!stream.tell(state)) return;
      row.events++;
      if (stream.isFull()) row.full++;
      row.backlogAfter = Math.max(row.backlogAfter, stream.backlog());
    },
    end: () => record(row),
  };
}
