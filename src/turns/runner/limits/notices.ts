// Tells in the manager's chat that a limit has stopped agents: once for each limit, also across restarts.
import { type HouseId, providerOf } from '../../../accounts/catalog/catalog.ts';
import type { ModelId } from '../../../accounts/records.ts';
import { attempt } from '../../../base/answer.ts';
import { MINUTE } from '../../../base/durations.ts';
import { textOf } from '../../../base/json.ts';
import { STAMP_SEPARATOR, USAGE_MARKER } from '../../../chat/usage-note.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { Limits } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { usageResetAt } from './reset-time.ts';

const MINUTES = /\b\d+\s*(?:minutes|minutos|mins?|m)\b/g;
const HOURS = /\b(\d+)\s*(?:hours|horas|hrs?|h)\b/g;
const DAYS = /\b(\d+)\s*(?:days|d[ií]as|d)\b/g;
const CLOCK = /\d:\d\d/;
const HALF_OF_DAY = /(\d:\d\d)\s*([ap])\.?\s*m\b\.?/g;

const WORDS_MAX = 160;

/** What stays the same while the limit lasts. */
function lastingWordsOf(body: string): string {
  // The time left counts down; beside the time of day it says nothing of its own.
  const [minutes, hours] = CLOCK.test(body) ? ['', ''] : ['#min', '$1h'];
  return body
    .toLowerCase()
    .replace(MINUTES, minutes)
    .replace(HOURS, hours)
    .replace(DAYS, '$1d')
    .replace(HALF_OF_DAY, '$1$2m')
    .replace(/[^a-z\d:#]+/g, ' ')
    .trim()
    .slice(0, WORDS_MAX);
}

/**
 * Which limit a notice tells of: however many agents run into one, the user hears of it once. It names no model, since
 * those of one account share its limit.
 */
export function usageEpisodeKey(body: string, house: string | null, account: string): string {
  return [house ?? '?', account.toLowerCase().replace(/\s/g, ''), lastingWordsOf(body)].join('|');
}

const NAMES: Record<HouseId, string> = { claude: 'Claude', openai: 'Codex', gemini: 'Gemini', grok: 'Grok' };

/** How long a notice is not repeated, for a limit that does not tell when it lifts. */
const REPEATED_AFTER = 30 * MINUTE;

const STAMP: Intl.DateTimeFormatOptions = { day: '2-digit', month: 'short', hour: '2-digit', minute: '2-digit' };

/** Hides most of an address. What is left tells the accounts apart. Empty for what is no address. */
function maskEmail(email: string): string {
  const at = email.indexOf('@');
  if (at < 1) return '';
  const [shown, ending] = at > 6 ? [4, 2] : [at > 4 ? 4 : 1, 0];
  return `${email.slice(0, shown)}***${email.slice(at - ending)}`;
}

type Notices = Pick<Limits, 'postUsageNotice' | 'houseAccountLine'>;

export function createNotices({ clock, chats, models }: RunnerPorts): Notices {
  function houseAccountLine(model?: ModelId): string {
    const house = providerOf(model) ?? 'claude';
    const email = maskEmail(models.emailOf(house));
    return email ? `${NAMES[house]} - ${email}` : NAMES[house];
  }

  function post(said: string, model?: ModelId): void {
    const manager = chats.manager();
    const body = said.replace(/\s+/g, ' ').trim();
    if (!manager || !body) return;
    const now = clock.now();
    const account = houseAccountLine(model);
    const uk = usageEpisodeKey(body, providerOf(model), account);
    const text = `${USAGE_MARKER}${model ? `${body}\n${account}` : body}${STAMP_SEPARATOR}`;

    const isStanding = ({ ts = 0, uresetAt = 0 }: ChatMessage) => now - ts < REPEATED_AFTER || uresetAt > now;
    // Two houses may share a name, and then their notices read the same.
    const tellsOfIt = (message: ChatMessage) => message.uk === uk || textOf(message.content).startsWith(text);
    if (manager.history().some((message) => tellsOfIt(message) && isStanding(message))) return;

    const notice: ChatMessage = {
      role: 'assistant',
      content: text + new Date(now).toLocaleString('es-ES', STAMP),
      ts: now,
      uk,
      uresetAt: usageResetAt(text, now),
      _aviso: true,
    };
    manager.history().push(notice);
    manager.draw(notice);
    void manager.save();
  }

  return {
    houseAccountLine,
    postUsageNotice: (body, model) => void attempt(() => post(body, model)),
  };
}
