import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { HOUSE } from './house.ts';

const SLOT = /<!-- view: ([a-z]+) -->/g;

function viewsByFeature(): Map<string, string> {
  const files = HOUSE.map((feature) => [feature, `src/${feature}/page/view.html`] as const);
  return new Map(files.filter(([, file]) => existsSync(file)).map(([key, file]) => [key, readFileSync(file, 'utf8')]));
}

/** `style.css` first, then its `style-*.css` by name. */
function stylesOf(feature: string): string[] {
  const folder = `src/${feature}/page`;
  if (!existsSync(`${folder}/style.css`)) return [];
  const further = readdirSync(folder).filter((name) => /^style-.+\.css$/.test(name));
  return ['style.css', ...further.sort()].map((name) => readFileSync(`${folder}/${name}`, 'utf8'));
}

/**
 * Joins every feature's `page/view.html` and `page/style.css` into the document that `app` frames.
 * `<!-- view: board -->` places a view, in the frame or in another view; the rest go to `<!-- views -->`.
 */
export function joinPage(): string {
  const views = viewsByFeature();
  const placed = new Set(['app', ...[...[...views.values()].join().matchAll(SLOT)].map((slot) => slot[1])]);
  const expand = (feature: string): string => {
    const view = views.get(feature);
    if (view === undefined) throw new Error(`A view asks for src/${feature}/page/view.html, which does not exist.`);
    return view.trim().replace(SLOT, (_, inner: string) => expand(inner));
  };
  const rest = [...views.keys()].filter((feature) => !placed.has(feature)).map(expand);
  const styles = HOUSE.flatMap(stylesOf).map((css) => `<style>\n${css}</style>`);
  return expand('app')
    .replace('<!-- styles -->', () => styles.join('\n'))
    .replace('<!-- views -->', () => rest.join('\n'));
}
