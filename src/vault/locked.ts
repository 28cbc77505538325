import { isBelow, withoutTrailingSlashes } from '../base/paths.ts';

const SEED = '.zuv-keyseed';

/** A path as it is said from the home, below which both installations lie in the same place. */
const fromHome = (path: string, home: string) =>
  isBelow(path, home) ? `~/${path.slice(withoutTrailingSlashes(home).length + 1)}` : path;

/** What the user reads, in lines, so that each path can be read as a whole. */
function forUser(place: string, tried: string[]): string {
  const seed = place.slice(0, place.lastIndexOf('/') + 1) + SEED;
  const refused = tried.length > 0 ? `\nNo la abre ${tried.join(', ')}.` : '';
  return `la guardó otra instalación, o está dañada.${refused}\nPara abrirla, copia de allí ${seed}\ny guárdalo aquí como ${place}`;
}

function forAgents(place: string, tried: string[]): string {
  const refused = tried.length > 0 ? ` It is not opened by ${tried.join(', ')}.` : '';
  return `Another installation saved it, or it is damaged. To open it, the user has to copy that installation's ${SEED} file to ${place} (there it lies in the same folder).${refused} Until then no credential can be stored.`;
}

/** A store that no key of this installation opens. Another's bytes cannot be told from damaged ones. */
export class LockedStore extends Error {
  readonly forUser: string;
  readonly forAgents: string;

  /** `place` is where the missing seed belongs, `tried` names what was brought and does not fit. */
  constructor(place: string, home: string, tried: string[]) {
    const text = forUser(fromHome(place, home), tried);
    super(text.replaceAll('\n', ' '));
    this.forUser = text;
    this.forAgents = forAgents(place, tried);
  }
}
