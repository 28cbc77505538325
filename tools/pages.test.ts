import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

const pagesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => name.endsWith('.md'))
    .map((name) => join(folder, name));

const PAGES = ['README.md', 'ARCHITECTURE.md', ...['docs', 'src', 'test', 'tools'].flatMap(pagesIn)];

/** As links name them. */
const headingsOf = (page: string) =>
  Array.from(readFileSync(page, 'utf8').matchAll(/^#+ (.+)$/gm), ([, heading = '']) =>
    heading
      .toLowerCase()
      .replace(/[^\w -]/g, '')
      .replaceAll(' ', '-'),
  );

function leadsSomewhere(page: string, file: string, heading?: string): boolean {
  const target = file ? join(dirname(page), file) : page;
  return existsSync(target) && (!heading || headingsOf(target).includes(heading));
}

test('every link in the pages about this project leads somewhere', () => {
  const dead = PAGES.flatMap((page) =>
    Array.from(readFileSync(page, 'utf8').matchAll(/\]\((?!https?:)([^)\s#]*)#?([^)\s]*)\)/g)).flatMap(
      ([link, file = '', heading]) => (leadsSomewhere(page, file, heading) ? [] : `${page} ${link}`),
    ),
  );
  expect(dead).toEqual([]);
});
