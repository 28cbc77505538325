// Which limit a notice tells of. However many agents run into one, the user hears of it once.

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

/** Names no model: those of one account share its limit. */
export function usageEpisodeKey(body: string, house: string | null, account: string): string {
  return [house ?? '?', account.toLowerCase().replace(/\s/g, ''), lastingWordsOf(body)].join('|');
}
