import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { LAYERS } from './layers.ts';

const SLOT = /<!-- view: ([a-z-]+) -->/g;

/** The texts of a feature's `view.html` or `style.css`, then of its `view-*.html` or `style-*.css` by name. */
function filesOf(feature: string, stem: string, ending: string): [name: string, text: string][] {
  const folder = `src/${feature}/page`;
  return (existsSync(folder) ? readdirSync(folder) : [])
    .flatMap((file) => new RegExp(`^${stem}(-.+)?\\.${ending}$`).exec(file)?.slice(1) ?? [])
    .map((suffix = '') => suffix)
    .sort()
    .map((suffix) => [feature + suffix, readFileSync(`${folder}/${stem}${suffix}.${ending}`, 'utf8')]);
}

const stylesOf = () => LAYERS.flatMap((feature) => filesOf(feature, 'style', 'css')).map(([, css]) => css);

/** All of the page's styles, for a browser that shows what the page looks like. */
export const joinStyles = () => stylesOf().join('\n');

/**
 * Joins every feature's views and styles into the document that `app` frames.
 * `<!-- view: board -->` places a view, in the frame or in another view; the rest go to `<!-- views -->`.
 * The settings' `view-shortcuts.html` goes by the name `settings-shortcuts`.
 */
export function joinPage(): string {
  const views = new Map(LAYERS.flatMap((feature) => filesOf(feature, 'view', 'html')));
  const placed = new Set(['app', ...[...[...views.values()].join().matchAll(SLOT)].map((slot) => slot[1])]);
  const expand = (name: string): string => {
    const view = views.get(name);
    if (view === undefined) throw new Error(`A view asks for the view "${name}", which does not exist.`);
    return view.trim().replace(SLOT, (_, inner: string) => expand(inner));
  };
  const rest = [...views.keys()].filter((name) => !placed.has(name)).map(expand);
  const styles = stylesOf().map((css) => `<style>\n${css}</style>`);
  return expand('app')
    .replace('<!-- styles -->', () => styles.join('\n'))
    .replace('<!-- views -->', () => rest.join('\n'));
}
