// Names of Meta's models, and what may be shown of the CLI's words.

/** Meta's own id of a model. */
export const MUSE_ID = /^[A-Za-z0-9][\w.-]{0,99}$/;

export const museSlug = (model: string): string => model.replace(/^meta:/, '');

/** A model's name: "spark-beta-2.1" is "Spark Beta 2.1". */
export function museNombre(slug: string): string {
  return slug
    .split('-')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');
}

const NO_SESSION = /saved login is no longer valid|missing meta credentials|log in again/i;

/** Whether these are the CLI's own words for a session that is missing or refused. */
export const museSinSesion = (text: string): boolean => NO_SESSION.test(text);

const HIDDEN = '<redactado>';

export function museRedacta(text: string): string {
  return text
    .replace(/ya29\.[\w.-]+/g, HIDDEN)
    .replace(/bearer\s+[\w.~+/=-]+/gi, `Bearer ${HIDDEN}`)
    .replace(/"((?:access|refresh|id)_token)"\s*:\s*"(?:[^"\\]|\\.)*"/gi, `"$1":"${HIDDEN}"`)
    .replace(/[\w-]{40,}/g, HIDDEN);
}
