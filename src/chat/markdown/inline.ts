import { escapeHtml } from '../../ui/escape.ts';
import { linkifyBarePaths } from './bare-paths.ts';
import { emphasize } from './emphasis.ts';
import { replaceMarkdownLinks } from './links.ts';

export function mdInline(escapedLine: string): string {
  return linkifyBarePaths(replaceMarkdownLinks(emphasize(escapedLine)));
}

export const inlineHtml = (line: string) => mdInline(escapeHtml(line));
