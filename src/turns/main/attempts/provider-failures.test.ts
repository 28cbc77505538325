// What the real programs say when their provider refuses a turn, and what follows: for the account, the turn, the user.
import { describe, expect, onTestFinished, test } from 'vitest';
import { type House, MODELS, openTurns } from '../../../../test/agent-work.ts';
import { setWaits } from '../../../../test/attempts.ts';
import { openChat } from '../../../../test/chat.ts';
import { startAccountsService } from '../../../../test/standins/accounts.ts';
import type { Step } from '../../../../test/standins/index.ts';
import { createWorld } from '../../../../test/world.ts';
import { waits } from '../../waits.ts';

/**
 * Builds the end of a Claude run that failed. The subtype still says 'success', so only is_error,
 * the status and the text give the failure away. A null status stands for a call that got no HTTP
 * answer, as in the case without a network.
 */
const claudeSays = (result: string, api_error_status: number | null, api_error?: string): Step[] => [
  { do: 'event', event: { type: 'result', subtype: 'success', is_error: true, api_error_status, api_error, result } },
  { do: 'exit', code: 1 },
];
/**
 * Codex reports its refusals as plain text with no separate status, so the cases built with this
 * differ by their wording alone.
 */
const codexSays = (message: string): Step[] => [{ do: 'apiError', message }];

const TEMPORARY = 'This is a server-side issue, usually temporary — try again in a moment.';
const AT_ROOT = '--dangerously-skip-permissions cannot be used with root/sudo privileges for security reasons';

/**
 * One row for both tests below: the steps are played once in the first and without end in the
 * second. An optional flag that is left out is checked too, as something that must not appear.
 */
interface Case {
  steps: Step[];
  /** The accounts that ran, while the failure comes once. */
  ranOn: number[];
  /**
   * Account 1 must stand among the spent ones after a single failure. A throttled account is left
   * without this mark, although Claude sends status 429 in both cases.
   */
  marked?: true;
  lasting?: true;
  offline?: true;
  /** What the user reads when it comes again and again, and there is no other account. */
  reads: string | RegExp;
}

/**
 * In ranOn, [1, 3] means that the turn moved to the other account, [1, 1] that it ran again on the
 * same one, and [1] that the first failure ended it. Keying the table by House makes the type
 * checker ask for cases of both programs.
 */
const CASES: Record<House, Record<string, Case>> = {
  claude: {
    throttled: {
      steps: claudeSays(
        'API Error: Server is temporarily limiting requests (not your usage limit) · This request would exceed the ' +
          'rate limit for your organization of 50 requests per minute.',
        429,
      ),
      ranOn: [1, 3],
      reads: 'The AI is busy right now — try again in a moment.',
    },
    'out of quota': {
      steps: claudeSays("You've hit your 5-hour limit · resets 10:44pm (UTC)", 429),
      ranOn: [1, 3],
      marked: true,
      reads: /^Todas tus cuentas de Claude .*token limit.* se restablece en .*\d min \(.*44.*\)\.$/,
    },
    overloaded: {
      steps: claudeSays(`API Error: 529 Overloaded. ${TEMPORARY}`, 529),
      ranOn: [1],
      reads: 'The AI service is temporarily unavailable — try again in a moment.',
    },
    'without credits for so long a chat': {
      steps: claudeSays(
        'API Error: Usage credits required for 1M context · turn them on, or use --model to switch',
        429,
      ),
      ranOn: [1, 3],
      lasting: true,
      reads: 'API Error: Usage credits required for 1M context · turn them on',
    },
    flagged: { steps: [{ do: 'flagged' }], ranOn: [1], lasting: true, reads: /safeguards flagged this message/ },
    'signed out': {
      steps: claudeSays('Failed to authenticate. API Error: 401 Invalid bearer token', 401),
      ranOn: [1, 1],
      reads: /^La cuenta de Claude en uso se quedó sin sesión otra vez/,
    },
    revoked: {
      steps: claudeSays('Failed to authenticate: OAuth token revoked. Log in again.', 403),
      ranOn: [1, 1],
      reads: /^La cuenta de Claude en uso se quedó sin sesión otra vez/,
    },
    'without a network': {
      steps: claudeSays('API Error: Connection refused (ECONNREFUSED)', null, 'connection_failed'),
      ranOn: [1],
      offline: true,
      reads: /ECONNREFUSED/,
    },
    'started as root': { steps: [{ do: 'failToStart', text: AT_ROOT }], ranOn: [1], reads: /./ },
  },
  codex: {
    throttled: {
      steps: codexSays('exceeded retry limit, last status: 429 Too Many Requests'),
      ranOn: [1, 3],
      reads: /429 Too Many Requests$/,
    },
    'out of quota': {
      steps: codexSays('You’ve hit your usage limit. Upgrade to Pro or try again at 10:44 PM.'),
      ranOn: [1, 3],
      marked: true,
      reads: /^Todas tus cuentas de ChatGPT .*token limit.* se restablece en .*\d min \(.*44.*\)\.$/,
    },
    overloaded: {
      steps: codexSays('Selected model is at capacity. Please try a different model.'),
      ranOn: [1, 3],
      reads: /at capacity/,
    },
    flagged: { steps: [{ do: 'flagged' }], ranOn: [1], lasting: true, reads: /flagged for possible cybersecurity/ },
    'signed out': {
      steps: codexSays('unexpected status 401 Unauthorized: token expired'),
      ranOn: [1, 1],
      reads: /^La cuenta de ChatGPT en uso se quedó sin sesión otra vez/,
    },
    'without a network': {
      steps: codexSays('stream disconnected before completion: error sending request'),
      ranOn: [1],
      offline: true,
      reads: /stream disconnected/,
    },
  },
};

/**
 * Flattens the two tables into rows for describe.each: the first becomes house 'claude', name
 * 'throttled', ranOn [1, 3] and so on. Object.entries widens the keys to string, hence the cast
 * back to House.
 */
const cases = Object.entries(CASES).flatMap(([house, table]) =>
  Object.entries(table).map(([name, found]) => ({ house: house as House, name, ...found })),
);

describe.each(cases)('$house, $name', ({ house, steps, ranOn, marked, lasting, offline, reads }) => {
  // Builds a fresh world, service and chat for each test, because marks and leases from one test
  // would change which account the next one picks.
  async function setUp(...ids: number[]) {
    setWaits(waits, { listingRetry: 1 });
    const world = createWorld();
    const service = await startAccountsService({ accounts: ids.map((id) => ({ id, provider: house })) });
    const { channels, accounts, agents } = await openTurns(world, service);
    // Registered before the first turn, so that the runs are killed even when an expectation
    // throws halfway.
    onTestFinished(agents.processes.killAllRuns);
    const { say } = openChat(channels, { model: MODELS[house] });
    // Finds the account of a run by looking for a leased token among all values of its
    // environment, so it needs no variable name and works for both programs. A run without a
    // leased token gives undefined.
    const accountOf = (env: Record<string, string | undefined>) =>
      service.leases.find(({ token }) => Object.values(env).includes(token))?.accountId;
    return {
      cli: world[house],
      say,
      // Runs and marks are read through functions because both come about during the turn, after
      // setUp has returned.
      ranOn: () => world[house].runs('turn').map(({ env }) => accountOf(env)),
      marked: () => [...accounts.quota.saturadasDe(house, MODELS[house])],
    };
  }

  test('once', async () => {
    // The ids leave a gap, so a 3 in ranOn must have come from the listing and not from counting
    // up from 1.
    const t = await setUp(1, 3);
    t.cli.script(steps);
    const answer = await t.say('Hola');
    // The steps are scripted for one run, so any second run succeeds: [1, 3] and [1, 1] end well,
    // while [1] ends with the failure.
    expect(answer.ok).toBe(ranOn.length > 1);
    expect([t.ranOn(), t.marked()]).toEqual([ranOn, marked ? ['1'] : []]);
  });

  test('again and again', async () => {
    // With a single account there is nowhere to move to, so the turn has to end with the text that
    // the user reads.
    const t = await setUp(1);
    t.cli.always(steps);
    const answer = await t.say('Hola');
    expect(answer).toMatchObject({ ok: false, safeToReplay: true, ...(lasting && { lasting }) });
    // toMatchObject ignores extra keys, so the two flags are looked up on their own. A key that is
    // present but undefined would fail here as well.
    expect(['lasting' in answer, 'offline' in answer]).toEqual([lasting === true, offline === true]);
    // If the answer carries no error, the expression is false and the match fails. A string in
    // reads has to occur in the text; a pattern can also anchor its start or end.
    expect('error' in answer && answer.error).toMatch(reads);
  });
});
