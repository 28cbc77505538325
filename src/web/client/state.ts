// What every part of the browser's side knows of the connection, in one record.

export interface Session {
  csrf: string;
  /** Names the server's start. */
  epoch: string;
  fence: string;
}

export interface State {
  /** The id of this page load, by which the server knows it. */
  readonly client: string;
  /** The session; none while nobody has signed in. */
  session: Session | undefined;
  /** Names the server's start that the view shows. */
  epoch: string;
  context: string;
  fence: string;
  controlVersion: number;
  /** The number of the next input. */
  seq: number;
  /** Whether this tab may act. */
  isController: boolean;
  /** Grows whenever what was begun before must come to nothing. */
  generation: number;
  /** The revision of the oldest state that may still be shown: the server has confirmed as much. */
  revisionFloor: number;
  lastRevision: number;
  /** True while the view changes, so what the page tells of it is no doing of the user's. */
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
  /** The status of the server's answer. */
  status?: number;
  /** True when something newer has overtaken it: nobody is told. */
  isStale?: boolean;
  /** True when the user has read it already. */
  isTold?: boolean;
  /** True when the input never began, so nothing has to be found out about it. */
  isNotDispatched?: boolean;
  /** True when the server never had the input, so it will not act later either. */
  wasLost?: boolean;
  /** True when the input has acted all the same. */
  hasActed?: boolean;
}

export const failure = (message: string, marks: Marks = {}) => Object.assign(new Error(message), marks);

export const marksOf = (error: unknown): Marks => (error ?? {}) as Marks;

/** Whether nobody has answered, or only a proxy in the place of a server that is away. */
export const isUnanswered = ({ status }: Marks) => status === undefined || (status >= 502 && status <= 504);

export const textOfFailure = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** Throws when something newer has overtaken a step that began in `generation`. */
export function checkGeneration(state: State, generation: number, message: string): void {
  if (state.generation !== generation) throw failure(message, { isStale: true });
}
