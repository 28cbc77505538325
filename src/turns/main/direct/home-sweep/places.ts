// Where the words of a command lead, seen from the home folder. A folder is held as two counts and not as its path,
// so that following a word costs the word's length, however far a chain of `cd` has gone.
import { limpia } from './shell-text.ts';

export interface Home {
  path: string;
  names: string[];
}

export interface Place {
  /** How many of its first names are those of the home folder's path. */
  shared: number;
  /** How many names follow them. None in the home folder and in the folders that contain it. */
  beyond: number;
}

/** The folders that a command may be in: each `shared`, by its `beyond`. */
export type Places = Map<number, Set<number>>;

/** A path without its dots: first up, then down. */
interface Route {
  absolute: boolean;
  ups: number;
  names: string[];
}

const ROOT: Place = { shared: 0, beyond: 0 };

function routeOf(path: string): Route {
  const route: Route = { absolute: path.startsWith('/'), ups: 0, names: [] };
  for (const name of path.split('/')) {
    if (name === '..' && route.names.length === 0) route.ups++;
    else if (name === '..') route.names.pop();
    else if (name && name !== '.') route.names.push(name);
  }
  return route;
}

function follow({ absolute, ups, names }: Route, from: Place, home: Home): Place {
  const start = absolute ? ROOT : from;
  const beyond = Math.max(0, start.beyond - ups);
  const shared = Math.max(0, start.shared - Math.max(0, ups - start.beyond));
  const parting = beyond > 0 ? 0 : names.findIndex((name, at) => name !== home.names[shared + at]);
  const along = parting < 0 ? names.length : parting;
  return { shared: shared + along, beyond: beyond + names.length - along };
}

/** The path that a word names, with the home folder spelled out, and a folder in place of all that is in it. */
function pathOf(word: string, home: Home): string {
  const path = limpia(word).replace(/\/\*$/, '/');
  const [head] = path.split('/', 1);
  if (head === '~' || head === `~${home.names.at(-1)}`) return home.path + path.slice(head.length);
  return path.replace(/^\$HOME/, () => home.path);
}

export const homeAt = (path: string): Home => ({ path, names: routeOf(path).names });

/** Where a path leads. An empty one is the home folder. */
export function placeOf(path: string, home: Home): Place {
  return follow(routeOf(path), { shared: home.names.length, beyond: 0 }, home);
}

export const aRuta = (word: string, base: Place, home: Home): Place => follow(routeOf(pathOf(word, home)), base, home);

export function addPlace(places: Places, { shared, beyond }: Place): Places {
  return places.set(beyond, (places.get(beyond) ?? new Set<number>()).add(shared));
}

export const includesHome = (places: Places, home: Home): boolean => places.get(0)?.has(home.names.length) ?? false;

/** Whether the word, from any of the places, names the home folder or a folder that contains it. */
export function esLaCarpetaPersonal(word: string, places: Places, home: Home): boolean {
  const path = pathOf(word, home);
  if (!path) return false;
  const route = routeOf(path);
  const arrives = (from: Place) => follow(route, from, home).beyond === 0;
  if (route.absolute) return arrives(ROOT);
  // From further away the route does not climb far enough.
  for (let beyond = 0; beyond <= route.ups; beyond++) {
    for (const shared of places.get(beyond) ?? []) if (arrives({ shared, beyond })) return true;
  }
  return false;
}
