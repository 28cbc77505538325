import { expect, test } from 'vitest';
import { codexErrMsg, codexStartError } from '../../../accounts/failures/codex-wording.ts';
import { errorDeCorteExterno } from '../../../accounts/failures/external-kill.ts';
import { BUSY, createWording } from '../../../accounts/failures/wording.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import { FOLDER_GONE } from '../../folder-gone.ts';
import { failedAnswer } from '../../main/entry/answers.ts';
import { type FailureFlags, RETIRED_MODEL, turnFailure } from '../../main/turn.ts';
import type { FailedTurn } from '../../records.ts';
import { decide, type Situation, type Step } from './decide.ts';

const NOW = Date.UTC(2026, 0, 1);
const SAFE = { safeToReplay: true };
const ACTED = { safeToReplay: false, actions: ['Editing a.ts'] };

type Row = [name: string, answer: FailedTurn, step: Step, panel?: Situation['panel']];

const { AUTH_MSG, allSpentMsg, friendlyCliError, mensajeSesionSuscripcion, tokenLimitMsg } = createWording({
  accountsPage: 'cuentas.ejemplo.es/modelos',
  sessionReset: () => null,
  now: () => NOW,
});

const stepOf = (answer: FailedTurn, panel: Situation['panel'] = {}, mayGoOn = true) =>
  decide(answer, { panel, mayGoOn, now: NOW });

/** A failure as the engine answers it. */
const ran = (message: string, flags: FailureFlags = {}) => failedAnswer(turnFailure(message, flags));

/** A failure as the page makes one, or as the engine refuses a turn. */
const bare = (error: string): FailedTurn => ({ ok: false, error });

const NOT_SERVED = "The 'gpt-9' model is not supported when using Codex with a ChatGPT account.";
const SERVICE = 'la API de suscripciones respondió HTTP';

test.each<Row>([
  ['a spent account', ran(tokenLimitMsg(NOW + 3 * HOUR), SAFE), 'awaitTokens'],
  ['a spent account after work', ran(tokenLimitMsg(NOW + 3 * HOUR), ACTED), 'tellUnsafe'],
  ['all accounts spent', ran(allSpentMsg('openai', NOW + HOUR), SAFE), 'awaitTokens'],
  ["Codex' own limit", ran(codexErrMsg("You've hit your usage limit.", false), SAFE), 'awaitTokens'],
  ['a weekly limit', ran('Weekly limit reached', SAFE), 'awaitTokens'],
  ['a limit without a status', ran(friendlyCliError({ result: '5-hour limit reached ∙ resets 3pm' })), 'awaitTokens'],
  ['a limit by its code', ran(codexErrMsg('No. | usage_limit_reached', false), SAFE), 'awaitTokens'],
  ['extra usage that is spent', ran("You're out of extra usage · resets 3pm", SAFE), 'awaitTokens'],
  ['a limit of the model', ran('Opus is busy. Use /model to switch models.', { authRequired: true }), 'awaitTokens'],
  ['a provider that is asked too often', ran('Rate limited', { providerStatus: 429 }), 'resume'],
  ['a busy provider', ran(BUSY, SAFE), 'resume'],

  ['a killed agent', failedAnswer(errorDeCorteExterno('SIGKILL', ['Editing a.ts'])), 'resume'],
  ['a kill without a word', { ...bare(''), externalKill: true }, 'resume'],
  ['a dropped line', ran('socket hang up'), 'resume'],
  ['a silent Codex', ran(codexErrMsg('codex exited 1', false), { ...SAFE, retryable: true }), 'resume'],
  ['a server error', ran(friendlyCliError({ result: '', status: 503 })), 'resume'],
  ['a save that failed before the turn', bare('Task ownership could not be saved before execution.'), 'resume'],
  ['a turn that was found stopped', bare('ZUV_TURNO_PARADO'), 'resume'],
  ['a blocked network', ran(codexErrMsg('Access blocked by Cloudflare (status 403 Forbidden)', false), SAFE), 'resume'],
  ['words that nobody knows', ran('¿Qué?', ACTED), 'resume'],
  ['no account free this time', ran('subscription_account_rotation_exhausted', SAFE), 'resume'],
  ['an accounts service that restarts', ran(`${SERVICE} 503: upstream`, SAFE), 'resume'],

  ['no sign-in', ran(AUTH_MSG('claude'), { authRequired: true }), 'tell'],
  ['no sign-in at all', bare('Not logged in.'), 'tell'],
  ['a lost sign-in of ChatGPT', ran(codexErrMsg('401 Unauthorized', false), SAFE), 'tell'],
  ['a revoked sign-in of ChatGPT', ran(codexErrMsg('Please log out and sign in again.', false), SAFE), 'tell'],
  ['a folder that is gone', bare(FOLDER_GONE), 'tell'],
  ['a folder that went meanwhile', ran(FOLDER_GONE, { ...SAFE, needsUser: true }), 'tell'],
  ['a model that the application dropped', ran(RETIRED_MODEL, { ...SAFE, needsUser: true }), 'tell'],
  ['a key that the accounts service refuses', ran(`${SERVICE} 401: HTTP 500`, SAFE), 'tell'],
  ['a request that the provider forbids', ran('API Error: it appears to violate our Usage Policy', SAFE), 'tell'],
  ['advice to run a command', ran(friendlyCliError({ result: 'Your plan is off. Please run /login' })), 'tell'],
  ['an organization without access', ran('No access to Claude. Please login again or ask its owner.', SAFE), 'tell'],
  ['an empty purse', ran('Credit balance is too low', SAFE), 'tell'],
  ['an installation of Grok', ran('installed Grok binary failed validation', SAFE), 'tell'],
  ['words of the network about a session', ran('session expired while reconnecting', SAFE), 'tell'],
  [
    'an accounts service that is off',
    ran('No se pudo hablar con la API de suscripciones: arráncala.', { ...SAFE, needsUser: true }),
    'retryProvider',
  ],
])('%s', (_name, answer, step) => {
  expect(stepOf(answer)).toBe(step);
});

test.each([
  [2, 'resume'],
  [3, 'tellNotStarted'],
])('a program that is not there after %d more tries', (_cortesExternos, step) => {
  expect(stepOf(ran(codexStartError('spawn /opt/codex ENOENT'), SAFE), { _cortesExternos })).toBe(step);
});

const PASTE = 'Prompt is too long · the request is ~250000 tokens (limit 200000)';
const AGAIN = { _cortesExternos: 1 };

test.each<Row>([
  ['a session that is full', ran(friendlyCliError({ result: PASTE, status: 400 }), SAFE), 'resume'],
  ['a paste that no model can hold', ran(friendlyCliError({ result: PASTE, status: 400 }), SAFE), 'tell', AGAIN],
  ['one that work has filled again', ran(PASTE, ACTED), 'resume', AGAIN],
  ['one that work fills each time', ran(PASTE, ACTED), 'tellUnsafe', { _cortesExternos: 3, _rechazos: 3 }],
  ['one that work has filled after other cuts', ran(PASTE, ACTED), 'resume', { _cortesExternos: 9 }],
  [
    'the same on Codex',
    ran(codexErrMsg("Codex ran out of room in the model's context window.", false), SAFE),
    'tell',
    AGAIN,
  ],
  ['a file with a password', ran('API Error: 400 The PDF specified was password protected.', SAFE), 'tell', AGAIN],
  [
    'an answer that never fits',
    ran("API Error: Claude's response exceeded the 32000 output token maximum.", SAFE),
    'tell',
    AGAIN,
  ],
  ['a server that is slow again', ran('API Error: 504 upstream took too long to respond', SAFE), 'resume', AGAIN],
  ['a provider that is slow again', ran('API Error: 408 Request Timeout', SAFE), 'resume', AGAIN],
])('a request that is refused: %s', (_name, answer, step, panel) => {
  expect(stepOf(answer, panel)).toBe(step);
});

const lostSession = (type: Parameters<typeof mensajeSesionSuscripcion>[1], flags: FailureFlags) =>
  ran(mensajeSesionSuscripcion('openai', type), { ...ACTED, sesionSuscripcion: true, ...flags });

const setAside = (account: string) => lostSession('relevo', { cuentaSaturada: true, cuentaSinSesion: account });
const leftAt = (ms: number) => ({ _cuentasSinSesion: new Map([['3', NOW - ms]]) });
const SPENT = ran('Usage limit reached', { ...ACTED, cuentaSaturada: true });

test.each<Row>([
  ['renewed', lostSession('renovada', { cuentaSaturada: true, sesionRenovable: true }), 'goOnRenewed'],
  ['lost', setAside('3'), 'leaveLostAccount'],
  ['lost again at once', setAside('3'), 'tellLostSession', leftAt(9 * MINUTE - 1)],
  ['lost again later', setAside('3'), 'leaveLostAccount', leftAt(9 * MINUTE)],
  ['lost after another one', setAside('4'), 'leaveLostAccount', leftAt(0)],
  ['lost for good', lostSession('final', { authRequired: true }), 'tellLostSession'],
  ['spent', SPENT, 'leaveSpentAccount', { _cuentasProbadas: 2 }],
  ['spent like three before it', SPENT, 'tellUnsafe', { _cuentasProbadas: 3 }],
  ['without the model', ran(NOT_SERVED, { cuentaSaturada: true }), 'leaveSpentAccount'],
  ['without the model, as all are', ran(NOT_SERVED, SAFE), 'tellNotServed'],
])('an account that is %s', (_name, answer, step, panel) => {
  expect(stepOf(answer, panel)).toBe(step);
});

const CLAUDE = { _turnModel: 'claude-opus-9' };
const GPT = { _turnModel: 'gpt-9' };
const GROK = { _turnModel: 'grok:9' };
const INVALID = "There's an issue with the selected model. It may not exist or you may not have access to it.";

test.each<Row>([
  ['Claude', ran('Claude Code 2.1.0 does not support this model'), 'updateEngine', CLAUDE],
  ['Claude, by its invalid model', ran(INVALID), 'updateEngine', CLAUDE],
  ['Codex', ran('ChatGPT error: The model gpt-9 requires a newer version of Codex.'), 'updateEngine', GPT],
  ['Codex, of another model', ran('ChatGPT error: unknown model gpt-8'), 'resume', GPT],
  ['Codex, of a model that no account has', ran(NOT_SERVED), 'tellNotServed', GPT],
  ['Grok', ran(INVALID), 'checkModel', GROK],
  ['Grok, once more', ran(INVALID), 'tell', { ...GROK, _badModelRetried: true }],
  ['Grok, after work', ran(INVALID, ACTED), 'tellUnsafe', GROK],
  ['a longer name', ran('model_not_found_in_cache'), 'resume', GPT],
])('a model that fails on %s', (_name, answer, step, panel) => {
  expect(stepOf(answer, panel)).toBe(step);
});

const REFUSED = { ...SAFE, lasting: true };

test.each<Row>([
  ["by a model's safeguards", ran("API Error: Opus 5's safeguards flagged this message", REFUSED), 'tellRefused'],
  ['after a tool call', ran('API Error: 400 Output blocked', { ...ACTED, lasting: true }), 'tellRefused'],
  ['in the words of a limit', ran('Usage limit reached · turn on usage credits', REFUSED), 'tellRefused'],
  ['in words of the network', ran('API Error: 402 connect your card', REFUSED), 'tellRefused'],
  ['to one account of several', ran('Plan ended', { ...REFUSED, cuentaSaturada: true }), 'leaveSpentAccount'],
  ['for an old engine', ran('Claude Code 2.1.0 does not support this model', REFUSED), 'updateEngine', CLAUDE],
  ['for a setting', ran("Unsupported value: 'max' is not supported with 'gpt-9'.", REFUSED), 'tellRefused', GPT],
  ['in words alone, which may mean anything', ran('Your message was flagged', SAFE), 'resume'],
])('a task that the provider refuses %s', (_name, answer, step, panel) => {
  expect(stepOf(answer, panel)).toBe(step);
});

// What else reaches the last rules is a limit, or has no words.
test.each<Row>(
  [
    ['a lost line', 'fetch failed: session expired', 'resume', { _cortesExternos: 4 }],
    ['a lost line, too often', 'fetch failed: session expired', 'tell', { _cortesExternos: 5 }],
    ['a full provider', 'API Error: 529 insufficient capacity', 'retryProvider', { _apiRetries: 99 }],
    ['nothing that passes', 'insufficient permissions', 'tell'],
  ].map(([name, words, step, panel]) => [name, ran(words as string, SAFE), step, panel]) as Row[],
)('words that sound lasting, of %s', (_name, answer, step, panel) => {
  expect(stepOf(answer, panel)).toBe(step);
});

test.each<Row>([
  ['a cut', ran('socket hang up'), 'tell'],
  ['a limit', ran(tokenLimitMsg(), SAFE), 'tell'],
  ['a server error', ran('Overloaded', SAFE), 'tell'],
  ['a cut after work', ran('socket hang up', ACTED), 'tellUnsafe'],
  ['a spent account', SPENT, 'tellUnsafe'],
  ['an old engine', ran(INVALID, SAFE), 'tell', CLAUDE],
  ['a model that no account has, after work', ran(NOT_SERVED, ACTED), 'tellUnsafe', GPT],
])('a chat that the user has stopped hears of %s, and of nothing that would come by itself', (...row) => {
  const [, answer, step, panel] = row;
  expect(stepOf(answer, panel, false)).toBe(step);
});
