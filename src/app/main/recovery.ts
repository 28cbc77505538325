import { attempt, attemptAsync } from '../../base/answer.ts';
import { type Clock, within } from '../../base/clock.ts';
import { APP_NAME } from '../../base/product.ts';
import type { Shell, ShellWindow } from '../../shell/index.ts';
import { waits } from '../waits.ts';

const BUDGET = { reloads: 3, period: 600_000 };

const RELOAD = 0;

/** Asked when no reload is left. Behind it stands at best the browser's own page about a crash. */
const GAVE_UP = {
  title: APP_NAME,
  message: `La ventana de ${APP_NAME} ha fallado varias veces seguidas.`,
  detail: `Tus agentes siguen trabajando. La ventana también vuelve si abres ${APP_NAME} otra vez.`,
  buttons: ['Volver a abrirla', 'Ahora no'],
  defaultId: RELOAD,
  cancelId: 1,
};

const INTERFACE_IS_THERE = "['login', 'chat'].some((id) => document.getElementById(id)?.offsetHeight > 0)";

export interface Health {
  _loaded: boolean;
  /** The number of the load now watched. A timer or probe of an older number does nothing. */
  _loadGen: number;
  /** The next loss of the page's process is our own doing. */
  _ownKill: boolean;
  /** Monotonic times of the recovery reloads within the budget's period. */
  recoveries: number[];
  _rendererUnresponsive: boolean;
  /** Gives a page that was given up another chance: its user launches the application again. */
  lookAgain(): void;
}

export interface WatchOptions {
  clock: Clock;
  log(line: string): void;
  dialogs: Pick<Shell['dialogs'], 'message'>;
  /** False for the relay page: it shows nothing, and a reload would drop its calls in flight. */
  hasInterface: boolean;
}

/** Reloads a page that crashed, never loaded, hangs or stays blank: three times in ten minutes, then as the user says. */
export function watchHealth(window: ShellWindow, { clock, log, dialogs, hasInterface }: WatchOptions): Health {
  const health: Health = {
    _loaded: false,
    _loadGen: 0,
    _ownKill: false,
    recoveries: [],
    _rendererUnresponsive: false,
    lookAgain() {
      if (!isCurrent(givenUp)) return;
      health.recoveries = [];
      probe();
    },
  };
  let probedLoad: number | undefined;
  /** The last load that no reload was left for. */
  let givenUp = 0;
  let isAsking = false;

  const isCurrent = (load: number) => !window.isDestroyed() && health._loadGen === load;

  function afterOnThisLoad(ms: number, step: () => void): void {
    const load = health._loadGen;
    clock.after(ms, () => isCurrent(load) && attempt(step));
  }

  function watchNewLoad(): void {
    health._loaded = false;
    health._loadGen++;
    afterOnThisLoad(waits.load, () => {
      if (!health._loaded) recover('no did-finish-load within 20 s', health._rendererUnresponsive);
    });
  }

  function recover(reason: string, hung = false): void {
    const now = clock.monotonic();
    health.recoveries = health.recoveries.filter((time) => now - time <= BUDGET.period);
    if (health.recoveries.length >= BUDGET.reloads) {
      log(`renderer recovery GIVING UP (3 reloads in 10 min): ${reason}`);
      givenUp = health._loadGen;
      if (hasInterface && !isAsking) void askToReload(reason, hung);
      return;
    }
    health.recoveries.push(now);
    log(`renderer recovery reload: ${reason}`);
    watchNewLoad();
    if (hung && !window.isCrashed()) crashStuckPage();
    window.reload();
  }

  async function askToReload(reason: string, hung: boolean): Promise<void> {
    isAsking = true;
    const pressed = await attemptAsync(() => dialogs.message(GAVE_UP));
    isAsking = false;
    // A second launch brings the window back too, and it may have failed again since.
    if (pressed !== RELOAD || !isCurrent(givenUp)) return;
    health.recoveries = [];
    recover(reason, hung);
  }

  /** Ends the page's process: a stuck page cannot carry out a reload in it. */
  function crashStuckPage(): void {
    health._ownKill = true;
    try {
      window.crash();
    } catch {
      health._ownKill = false;
    }
  }

  const pause = (ms: number) => new Promise<void>((resolve) => clock.after(ms, resolve));

  async function probeTwice(load: number): Promise<void> {
    for (const isLast of [false, true]) {
      if (!isCurrent(load)) return;
      const answer = await within(clock, waits.probeAnswer, window.evaluate(INTERFACE_IS_THERE), 'silent');
      if (answer === true || !isCurrent(load)) return;
      if (answer === 'silent') {
        // A new load is looked at once it ends. One that was given up has hung.
        if (window.isLoading() && load !== givenUp) return;
        if (isLast) recover('loaded but the renderer did not answer the UI probe twice (10 s each)', true);
        else log('renderer slow to answer the UI probe (10 s), probing once more');
      } else if (isLast) {
        recover('loaded but the UI never appeared (empty window)');
      } else {
        log('UI not laid out 5 s after the load, probing once more');
        await pause(waits.beforeProbe);
      }
    }
  }

  function probe(): void {
    const load = health._loadGen;
    if (!hasInterface || probedLoad === load) return;
    probedLoad = load;
    // An evaluation fails when the document goes, and then there is nothing to recover.
    void attemptAsync(() => probeTwice(load)).then(() => {
      if (probedLoad === load) probedLoad = undefined;
    });
  }

  window.on('navigation-start', watchNewLoad);
  window.on('load-finished', () => {
    Object.assign(health, { _loaded: true, _ownKill: false, _rendererUnresponsive: false });
    afterOnThisLoad(waits.beforeProbe, probe);
  });
  window.on('unresponsive', () => {
    health._rendererUnresponsive = true;
    if (health._loaded) probe();
  });
  window.on('responsive', () => {
    health._rendererUnresponsive = false;
  });
  window.on('process-gone', ({ reason, exitCode }) => {
    if (health._ownKill) {
      health._ownKill = false;
      return;
    }
    const why = reason || 'unknown';
    health._rendererUnresponsive = true;
    log(`render-process-gone reason=${why} exitCode=${exitCode}`);
    afterOnThisLoad(waits.afterProcessLoss, () => window.isCrashed() && recover(`process gone (${why})`));
  });

  watchNewLoad();
  return health;
}
