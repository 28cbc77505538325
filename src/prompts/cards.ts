// How the prompts of every scope are named and shown, side by side.
import type { PromptEntry } from './channels.ts';

const NO_ICON = '📝';
const PICTURE = /\.(?:png|jpe?g|gif|webp|svg)$/i;
const DESC_WORDS = 9;

/** Whose prompts these are. */
export interface Scope {
  /** The workspace's id, which stays when its folder moves, and which no other on that folder has. */
  id: string;
  name: string;
  /** None for the prompts of all. */
  folder: string | null;
}

/** The title of a prompt's card. Such a name only tells that the prompt is the scope's own. */
export const titleOf = (scope: string, { name }: Pick<PromptEntry, 'name'>) =>
  /workspace prompt|global prompt/i.test(name) ? scope : `${scope} · ${name}`;

export const shortDesc = (desc: string) => desc.trim().split(/\s+/, DESC_WORDS).join(' ');

/** `root`: the folder that the path of a picture begins at. No address but that of a file here is ever asked for. */
export function iconOf(icon: string, root: string): { glyph: string; picture?: string } {
  if (!PICTURE.test(icon)) return { glyph: icon || NO_ICON };
  const path = icon.startsWith('/') ? icon : `${root}/${icon}`;
  const names = path.split('/').filter(Boolean).map(encodeURIComponent);
  return { glyph: NO_ICON, picture: `file:///${names.join('/')}` };
}
