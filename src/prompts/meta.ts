// What a prompt says of itself, in lines between two of "---" at its beginning.
import type { PromptEntry } from './channels.ts';

/**
 * The lines between the two marks. A prompt may hold a pasted log, so no pattern here may take more than linear time.
 */
function frontMatterOf(text: string): string {
  const [opening] = /^---[^\S\n]*\n/.exec(text) ?? [];
  const end = opening ? text.indexOf('\n---', opening.length) : -1;
  return opening && end >= 0 ? text.slice(opening.length, end) : '';
}

function fieldOf(frontMatter: string, name: string): string {
  const [, value = ''] = new RegExp(`^${name}:(.*)`, 'm').exec(frontMatter) ?? [];
  return value.trim().replace(/^['"]|['"]$/g, '');
}

/** The first line that holds more than marks of Markdown. */
function firstLineOf(text: string): string {
  const end = text.startsWith('---') ? text.indexOf('---', 3) : -1;
  const [line = ''] = /^.*[^\s#*`>].*$/m.exec(end < 0 ? text : text.slice(end + 3)) ?? [];
  return line.replace(/[#*`>]/g, '').trim();
}

export function promptMeta(text: string, fallback: string): Pick<PromptEntry, 'name' | 'desc' | 'icon'> {
  const frontMatter = frontMatterOf(text);
  return {
    name: fieldOf(frontMatter, 'name') || fallback,
    desc: fieldOf(frontMatter, 'description') || firstLineOf(text),
    icon: fieldOf(frontMatter, 'icon'),
  };
}
