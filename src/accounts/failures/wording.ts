// The sentences in which the application tells of a lost session, a limit or any other failure of a CLI.
import { attempt } from '../../base/answer.ts';
import { MINUTE } from '../../base/durations.ts';
import { CASAS_SESION } from '../houses.ts';
import { sanitizeProviderDiagnostic } from './diagnostic.ts';
import { type CliFailureRecord, failureStatusOf, failureTextOf, isLimitErr } from './limits.ts';
import { esFalloDeSesion } from './session.ts';
import {
  ACCOUNTS_PAGE_PATH,
  type SubscriptionSentenceType,
  signedOutSentence,
  subscriptionSentences,
} from './session-sentences.ts';

export interface Wording {
  /** That there is no session with that house, and where to get one. */
  AUTH_MSG(house: string): string;
  /** How a leased session was lost. A type that is not known gives the `final` sentence. */
  mensajeSesionSuscripcion(house: string, type: SubscriptionSentenceType): string;
  /** The page reads "token limit" and the time left from this sentence. */
  tokenLimitMsg(): string;
  /** One sentence for a failure of the Claude CLI; never empty. */
  friendlyCliError(record: CliFailureRecord | null | undefined): string;
}

export interface WordingPorts {
  /** From `accountsPageOf`. */
  accountsPage: string;
  /** When Claude's session window starts again, as the usage cache has it: an ISO time. */
  sessionReset(): string | null | undefined;
  now(): number;
}

const NO_DIAGNOSTIC = 'Claude stopped without returning a diagnostic. The unfinished task was preserved; retry it.';
const NAMED_BY = { claude: /claude/i, openai: /codex|chatgpt|openai/i, grok: /grok/i };

const GIVES_A_COMMAND = /(?:^|\s)run\s+[/`]|\/login\b/i;
/** The look-behind enters a run of white space only at its start, which keeps the search linear. */
const COMMAND_ADVICE = /(?:[·|,;.]\s*|(?<!\s)\s+)?(?:please\s+)?run\s+`?[\w/ -]+`?\.?/gi;

/** The address of the service's accounts page as sentences give it: without a scheme. */
export const accountsPageOf = (origin: string): string =>
  origin.replace(/^\w+:\/\//, '').replace(/\/.*/, '') + ACCOUNTS_PAGE_PATH;

/** The user has no command line here, so advice to run a command gives way to the menu. */
export function stripCliCommands(text: string): string {
  const advised = GIVES_A_COMMAND.test(text)
    ? `${text.replace(COMMAND_ADVICE, '').trim()} — entra desde el menú Cuentas.`
    : text;
  return advised.replace(/\s+/g, ' ').trim();
}

export function createWording(ports: WordingPorts): Wording {
  const AUTH_MSG = (house: string) => signedOutSentence(house, ports.accountsPage);

  function tokenLimitMsg(): string {
    const reset = Date.parse(attempt(() => ports.sessionReset()) ?? '');
    if (Number.isNaN(reset)) return "You've hit your token limit — please wait until it resets.";
    const minutes = Math.max(0, Math.round((reset - ports.now()) / MINUTE));
    const hours = minutes < 60 ? '' : `${Math.floor(minutes / 60)} h `;
    const time = new Date(reset).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' });
    return `You've hit your token limit — resets in ${hours}${minutes % 60} min (${time}).`;
  }

  return {
    AUTH_MSG,
    tokenLimitMsg,

    mensajeSesionSuscripcion(house, type) {
      const sentences = subscriptionSentences(house, ports.accountsPage);
      return Object.hasOwn(sentences, type) ? sentences[type] : sentences.final;
    },

    friendlyCliError(record) {
      if (!record) return NO_DIAGNOSTIC;
      if (isLimitErr(record)) return tokenLimitMsg();
      const diagnostic = sanitizeProviderDiagnostic(failureTextOf(record));
      const status = failureStatusOf(record);
      if (esFalloDeSesion(diagnostic, status)) {
        return AUTH_MSG(CASAS_SESION.find((house) => NAMED_BY[house].test(diagnostic)) ?? 'claude');
      }
      if (diagnostic && !diagnostic.startsWith('{')) return stripCliCommands(diagnostic);
      if (status >= 500) return 'The AI service is temporarily unavailable — try again in a moment.';
      if (status === 400 || /overloaded/i.test(diagnostic)) return 'The AI is busy right now — try again in a moment.';
      return diagnostic || NO_DIAGNOSTIC;
    },
  };
}
