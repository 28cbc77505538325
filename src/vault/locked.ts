const SEED = '.zuv-keyseed';

const without = (sentence: string, names: string[]) => (names.length > 0 ? ` ${sentence} ${names.join(', ')}.` : '');

const forUser = (place: string, tried: string[]) =>
  `la guardó otra instalación, o está dañada. Para abrirla, copia el archivo ${SEED} de aquella a ${place} (allí está en esa misma carpeta).${without('No la abre', tried)}`;

const forAgents = (place: string, tried: string[]) =>
  `Another installation saved it, or it is damaged. To open it, the user has to copy that installation's ${SEED} file to ${place} (there it lies in the same folder).${without('It is not opened by', tried)} Until then no credential can be stored.`;

/** A store that no key of this installation opens. Another's bytes cannot be told from damaged ones. */
export class LockedStore extends Error {
  readonly forAgents: string;

  /** `place` is where the missing seed belongs, `tried` names what was brought and does not fit. */
  constructor(place: string, tried: string[]) {
    super(forUser(place, tried));
    this.forAgents = forAgents(place, tried);
  }
}
