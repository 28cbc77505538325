/*
 * Pins how a failed Codex run becomes one text and how that text is judged. The first groups build
 * it from stream events and from standard error without its slow-statement records. The next ones
 * feed texts to the rules that allow a replay, a fresh thread or a certain sentence for the user,
 * and the last test sends huge inputs through that chain. Several groups share the record
 * constants, so a change to one shifts what their cases prove.
 */
import { describe, expect, it } from 'vitest';
import { MiB } from '../../base/sizes.ts';
import {
  codexFailureBlob,
  codexFailureRetryable,
  codexResumeFallbackAllowed,
  codexThreadDead,
  codexThreadGone,
} from './codex-errors.ts';
import { codexEventError, codexStreamError } from './codex-events.ts';
import { withoutDiagnosticRecords } from './codex-slow-statements.ts';
import { brokenLauncherMsg, codexErrMsg } from './codex-wording.ts';
import { isCodexAuthError } from './session.ts';

const HEADER = '2026-03-01T10:00:00.123456Z  WARN sqlx::query: slow statement: ';
const OPEN = `${HEADER}db.statement="`;
/**
 * Starts with the quote that ends the statement. The escaped quotes in the summary have to be
 * skipped, or the threshold key behind them would not be found and the record would stay.
 */
const CLOSE = '" rows_affected=0 summary="select \\"a\\" …" slow_threshold=1s';
/**
 * "quota" here, and "budget" and "credits" below, match the limit pattern, so a record left in the
 * text could forbid a replay.
 */
const ONE_LINE = `${OPEN}SELECT quota FROM \\"limits\\"${CLOSE}\n`;
const THREE_LINES = `${OPEN}\nSELECT budget\r\nFROM credits${CLOSE}\r\n`;
const DEAD = 'no rollout found for thread id 019a';

describe('the failure of an event', () => {
  // A text that an earlier one already holds is dropped in any case: "busy" and 503 vanish behind
  // "Status 503: BUSY". Codes count only as strings or finite numbers, so `true` gives nothing.
  it.each<[unknown, string]>([
    [{ type: 'error', message: ' boom ' }, 'boom'],
    [{ type: 'turn.failed', error: { message: 'No.', code: 'usage_limit_reached' } }, 'No. | usage_limit_reached'],
    [{ type: 'turn.failed', error: { message: 'timed out', detail: { error: 'quota' } } }, 'timed out | quota'],
    [{ type: 'error', message: 'Status 503: BUSY', error: 'busy', status: 503 }, 'Status 503: BUSY'],
    [{ type: 'error', error: { status: 429, type: 'x', details: { code: 'y' } }, reason: 'z' }, '429 | x | y | z'],
    [{ type: 'error', message: ['a list'], code: true }, ''],
    [{ type: 'item.completed', message: 'boom' }, ''],
    [null, ''],
  ])('%j', (event, text) => expect(codexEventError(event)).toBe(text));

  // The walk for words gives up beyond depth 16 and the one for codes beyond depth 4, so 50,000
  // levels cannot overflow the stack.
  it('survives any depth of nesting', () => {
    const nested = JSON.parse(`${'{"error":'.repeat(50_000)}1${'}'.repeat(50_000)}`);
    expect(codexEventError({ type: 'error', message: 'boom', error: nested })).toBe('boom');
  });

  it('stands once in the text of its stream', () => {
    expect(codexStreamError(['Stream lost (1/5)', 'stream LOST', 'gave up'])).toBe('Stream lost (1/5) | gave up');
  });
});

describe('slow-statement records', () => {
  it('are removed, and what stays keeps its line endings', () => {
    expect(withoutDiagnosticRecords(`a\r\n${ONE_LINE}b\n${THREE_LINES}c`)).toBe('a\r\nb\nc');
  });

  it.each([
    ['never closed', `${OPEN}SELECT\nError: usage limit\n`],
    ['metadata inside the opening line', `${OPEN}SELECT slow_threshold=1s\nx${CLOSE}\n`],
    ['metadata inside a later line', `${OPEN}SELECT\nslow_threshold=1s\nx${CLOSE}\n`],
    ['metadata before the closing quote', `${OPEN}SELECT\nslow_threshold=1s${CLOSE}\n`],
    ['an empty value', `${OPEN}SELECT\nx" rows= slow_threshold=1s\n`],
    ['metadata glued to the quote', `${OPEN}SELECT\nx"slow_threshold=1s\n`],
    ['a token glued to a quoted value', `${OPEN}SELECT\nx" a="b"slow_threshold=1s\n`],
    ['an open quoted value', `${OPEN}SELECT\nx" slow_threshold="1s\n`],
    ['prose after the metadata', `${OPEN}SELECT\nx${CLOSE} usage limit\n`],
    ['another key', `${OPEN}SELECT\nx" not_slow_threshold=1s\n`],
  ])('stay, with all that follows, when unproven: %s', (_, record) => {
    // The whole record at the end stays too: while a quote is open without a proven end, what
    // follows could still be inside it.
    expect(withoutDiagnosticRecords(record + ONE_LINE)).toBe(record + ONE_LINE);
  });

  // Here no statement is left open at the end of the line, so the scan goes on and still removes
  // the real record behind it.
  it.each([`${OPEN}SELECT" rows=1\n`, `${HEADER}quota db.statement="x${CLOSE}\n`, `Error: ${ONE_LINE}`])(
    'spare a line that only resembles one: %j',
    (line) => expect(withoutDiagnosticRecords(line + ONE_LINE)).toBe(line),
  );

  // With the front cut, the lines up to a proven closing quote go. In the last case a new header
  // comes before any quote, so "boom" is no orphan and stays.
  it('lose their orphaned end only when the front was cut', () => {
    const orphan = `ECT quota\nFROM t${CLOSE}\n`;
    expect(withoutDiagnosticRecords(`${orphan}boom`, true)).toBe('boom');
    expect(withoutDiagnosticRecords(`${orphan}boom`)).toBe(`${orphan}boom`);
    expect(withoutDiagnosticRecords(`boom\n${ONE_LINE}`, true)).toBe('boom\n');
  });
});

describe('the failure text of a run', () => {
  // A run lists exit code, answer, stream error, standard error, whether it completed, and whether
  // the front of standard error was cut. Exit code 0 leaves standard error out. Otherwise outer
  // blank lines go, but the indent of the first line with text stays.
  it.each<[Parameters<typeof codexFailureBlob>, string]>([
    [[0, 'Done.', 'timed out', 'noise'], ''],
    [[0, '', '', 'noise', false], ''],
    [[0, ' ', ' refused ', 'noise'], 'refused'],
    [[0, 'half', 'refused', '', false], 'refused'],
    [[1, '', 'timed out', ' usage limit\n'], 'usage limit | timed out'],
    [[1, '', 'timed out', 'timed out\n'], 'timed out'],
    [[1, '', 'timed out', ONE_LINE], 'timed out'],
    [[1, 'Done.', '', '\n \n  a\n\nb \r\n\n'], '  a\n\nb '],
    [[2, '', '', ONE_LINE + THREE_LINES], 'codex exited 2'],
    [[null, '', '', `x${CLOSE}\n`, true, true], 'codex exited null'],
  ])('%j', (run, text) => expect(codexFailureBlob(...run)).toBe(text));
});

describe('a replay', () => {
  // Codes are split into words first, so "connectionReset" is read as "connection Reset".
  // "capital" must not pass for the limit word "cap".
  it.each([
    'stream disconnected before completion',
    'Temporarily unavailable',
    'getaddrinfo EAI_AGAIN host',
    'read ECONNRESET',
    'connectionReset',
    'Network is unreachable',
    'unexpected status 502',
    'timed out in the capital',
  ])('is allowed after %j, unless an action started', (failure) => {
    expect([codexFailureRetryable(failure, false), codexFailureRetryable(failure, true)]).toEqual([true, false]);
  });

  // The 503 in "codex exited 503" is only an exit code, and the one in 15030 is not a word of its
  // own. The joined cases hold a passing failure, which the limit or refusal beside it must
  // outweigh.
  it.each([
    '',
    'something odd',
    'codex exited 503',
    'port 15030',
    ...[
      '401',
      'invalid_request',
      'usageLimitReached',
      'insufficient_quota',
      'no more requests',
      '0 tokens',
      'remaining requests',
      'Overloaded',
      'try again in 5s',
    ].map((words) => `503 timed out | ${words}`),
  ])('is refused after %j', (failure) => expect(codexFailureRetryable(failure, false)).toBe(false));
});

describe('a thread that cannot be resumed', () => {
  // The flags are dead and gone. An overloaded provider still permits a fresh thread, a weekly
  // limit does not. A thread id needs at least 8 characters, and at most 80 may stand before "not
  // found": a space, 80 letters and a space make 82.
  it.each([
    [DEAD, true, true],
    ['Thread 019a-bcde-f0 not found', true, true],
    ['rollout items of that id were not found', true, true],
    [`${DEAD}; overloaded`, true, true],
    [`${DEAD}; weekly limit`, true, false],
    [`${DEAD}; context capacity exceeded`, true, false],
    ['thread 019abcde not found: not authorized', true, false],
    ['thread 019a not found', false, false],
    ['rollout items\nnot found', false, false],
    [`rollout items ${'x'.repeat(80)} not found`, false, false],
  ])('%j', (failure, dead, gone) => {
    expect([codexThreadDead(failure), codexThreadGone(failure, false)]).toEqual([dead, gone]);
    expect(codexThreadGone(failure, true)).toBe(false);
  });

  // A dead thread needs no `retryable`. A passing failure does need it, and it cannot lift a
  // limit.
  it.each([
    [{ error: `ChatGPT error: ${DEAD}` }, true],
    [{ error: DEAD, hadAction: true }, false],
    [{ error: 'timed out', retryable: true }, true],
    [{ error: 'timed out' }, false],
    [{ error: 'usage limit', retryable: true }, false],
    [{ retryable: true }, false],
    [undefined, false],
  ])('falls back after %j: %s', (result, allowed) => expect(codexResumeFallbackAllowed(result)).toBe(allowed));
});

describe('the sentence for the user', () => {
  it.each(['Your session has ended', 'Please LOGIN again', 'refresh_token_invalidated', 'invalid-grant', 'HTTP 401'])(
    'asks to reconnect after %j, but never for a leased account',
    (failure) => {
      expect(codexErrMsg(failure, false)).toMatch(/^ChatGPT session expired or signed out — reconnect/);
      expect(codexErrMsg(failure, true)).toBe(`ChatGPT error: ${failure}`);
    },
  );

  // The digits 401 inside 14010 must not read as a status. Of the 794 characters of the last text
  // only the final 200 are shown, 199 once trimmed.
  it.each([
    ['status 400: {"error":{"message": "Bad model","param":{"message":"no"}}}', 'Bad model'],
    ['id 14010, unauthorized_client', 'id 14010, unauthorized_client'],
    [`${'early '.repeat(99)}${'late '.repeat(40)}`, 'late '.repeat(40).trim()],
  ])('shows the provider’s message, or else the end', (failure, shown) => {
    expect(codexErrMsg(failure, false)).toBe(`ChatGPT error: ${shown}`);
  });

  it.each(['Bearer ZZZZZZZZZZZZ', 'api_key=ZZZZZZZZZZZZ', 'Z'.repeat(60)])(
    'hides %s wherever the cut falls',
    (secret) => {
      // These lengths move the start of the shown end from before the secret, through it, to just
      // behind it. A secret cut in half must not leave a rest that is no longer recognized.
      for (let length = 120; length <= 200; length++) {
        expect(codexErrMsg(`sent ${secret} ${'. '.repeat(100).slice(0, length)}`, true)).not.toContain('Z');
      }
    },
  );

  it('names the next repair in Madrid’s time', () => {
    // Month 6 is July, when Madrid is two hours ahead of UTC: 22:05 becomes 00:05 of the next day.
    expect(brokenLauncherMsg({ ok: false, espera: Date.UTC(2026, 6, 1, 22, 5) })).toBe(
      'ChatGPT no arranca en el servidor: la instalación de su programa está incompleta y la reparación automática no lo ha arreglado (se vuelve a intentar sola a las 00:05). No se ha ejecutado nada de esta tarea.',
    );
  });
});

// A pattern that is not linear needs minutes for one of these.
it.each([' ', '\n', ' \n', 'a', 'aA', '-', '\\', 'no ', '0 a', 'thread ', 'rollout items ', '"message"', ' a=b', OPEN])(
  'a megabyte of %j gets its verdicts',
  (piece) => {
    // `repeat` rounds a fractional count down, so pieces of any length will do.
    const filler = piece.repeat(MiB / piece.length);
    // Each lead brings a different pattern or scan to its start, so that the filler is what it has
    // to work through.
    for (const lead of ['timed out no ', `${DEAD} thread `, OPEN, `${OPEN}"`, '"message"']) {
      const failure = codexFailureBlob(1, '', '', `${lead}${filler}!`, false, true);
      // The verdict is not checked, since the call only has to finish in time. With `retryable`
      // set, the replay patterns run as well when the thread is not gone.
      codexResumeFallbackAllowed({ error: failure, retryable: true });
      expect(isCodexAuthError(failure)).toBe(false);
      expect(codexErrMsg(failure, false)).toMatch(/^ChatGPT error: /);
    }
  },
);
