// What every part of the browser's side knows of the connection, in one record.

export interface Session {
  csrf: string;
  fence: string;
}

export interface State {
  /** This page load, as the server knows it. */
  readonly client: string;
  /** None: nobody has signed in. */
  session: Session | undefined;
  /** The server's start that the view shows. */
  epoch: string;
  context: string;
  fence: string;
  controlVersion: number;
  /** The number of the next input. */
  seq: number;
  /** This tab may act. */
  isController: boolean;
  /** Grows whenever what was begun before must come to nothing. */
  generation: number;
  /** No older state may follow what the server has already confirmed. */
  revisionFloor: number;
  lastRevision: number;
  /** The view changes, so what the page tells of it is no doing of the user's. */
  isApplying: boolean;
}

export function createState(): State {
  return {
    client: crypto.randomUUID(),
    session: undefined,
    epoch: '',
    context: '',
    fence: '',
    controlVersion: 0,
    seq: 1,
    isController: false,
    generation: 0,
    revisionFloor: 0,
    lastRevision: -1,
    isApplying: false,
  };
}

/** How an error has to be taken. */
export interface Marks {
  /** Of the server's answer. */
  status?: number;
  /** Overtaken by something newer: nobody is told. */
  isStale?: boolean;
  /** The user has read it already. */
  isTold?: boolean;
  /** The input never began, so nothing has to be found out about it. */
  isNotDispatched?: boolean;
  /** The input has acted all the same. */
  hasActed?: boolean;
}

export const failure = (message: string, marks: Marks = {}) => Object.assign(new Error(message), marks);

export const marksOf = (error: unknown): Marks => (error ?? {}) as Marks;

/** Nobody has answered, or only a proxy in the place of a server that is away. */
export const isUnanswered = ({ status }: Marks) => status === undefined || (status >= 502 && status <= 504);

export const textOfFailure = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** Throws when something newer has overtaken a step that began in `generation`. */
export function checkGeneration(state: State, generation: number, message: string): void {
  if (state.generation !== generation) throw failure(message, { isStale: true });
}
