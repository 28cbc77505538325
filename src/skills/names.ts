import { withoutTrailingSlashes } from '../base/paths.ts';

const SLUG_LENGTH = 40;
const NUMBERED = 99;

/** Whether a skill's folder may have the name. What begins with a dot is another program's, as `.git` is. */
export function isSkillName(name: string): boolean {
  return name !== '' && !name.startsWith('.') && !name.includes('/');
}

/** What a folder adds to the name of a skill of its own when the skills folder has another one of that name. */
export function slugDe(folder: string): string {
  const name = withoutTrailingSlashes(folder).split('/').at(-1) ?? '';
  const slug = name.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  return slug.replace(/^-|-$/g, '').slice(0, SLUG_LENGTH) || 'espacio';
}

export function nombreLibre(name: string, slug: string, now: number, isTaken: (name: string) => boolean): string {
  const own = `${name}-${slug}`;
  if (!isTaken(own)) return own;
  for (let number = 2; number <= NUMBERED; number++) {
    if (!isTaken(`${own}-${number}`)) return `${own}-${number}`;
  }
  return `${own}-${now.toString(36)}`;
}
