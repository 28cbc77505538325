// Where a provider's sign-in may send its user. Server and browser both look, so nothing else that its program prints
// becomes a link.
import { attempt } from '../../base/answer.ts';

const LENGTH_MAX = 8192;

/** The address, if it leads to one of `pages`, which are origins with their paths. */
export function authorizationLink(address: string, pages: readonly string[]): string | undefined {
  const url = attempt(() => new URL(address));
  if (!url || url.username || url.password || url.href.length > LENGTH_MAX) return undefined;
  return url.protocol === 'https:' && pages.includes(url.origin + url.pathname) ? url.href : undefined;
}
