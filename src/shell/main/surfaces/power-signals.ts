import { createInterface } from 'node:readline';
import type { Services } from '../../../base/main/services.ts';
import type { PowerEvent } from '../../surfaces.ts';
import { desktopProgram, startCompanion } from './programs.ts';

const LOGIN = 'org.freedesktop.login1';

const EVENTS = {
  PrepareForSleep: { true: 'suspend', false: 'resume' },
  ActiveChanged: { true: 'lock-screen', false: 'unlock-screen' },
} as const;

const screenSaverOf = (desktop: string) => `org.${desktop}.ScreenSaver`;
const DESKTOPS = ['gnome', 'cinnamon', 'mate', 'xfce', 'freedesktop'];

/** Reads a monitor's lines. `gdbus` prints a signal's value on its line, `dbus-monitor` on the next. */
function signalReader(emit: (event: PowerEvent) => void): (line: string) => void {
  let signal: keyof typeof EVENTS | undefined;
  return (line) => {
    if (/^\S/.test(line)) signal = /[.=](PrepareForSleep|ActiveChanged)\b/.exec(line)?.[1] as typeof signal;
    const value = /(?:\(|boolean )(true|false)\b/.exec(line)?.[1] as 'true' | 'false' | undefined;
    if (signal && value) emit(EVENTS[signal][value]);
  };
}

function monitorsOf(services: Services): [program: string, args: string[]][] {
  // Without an address the tools would start a session bus of their own.
  const hasSession = Boolean(services.env.DBUS_SESSION_BUS_ADDRESS);
  const monitor = desktopProgram(services, 'dbus-monitor');
  const program = monitor ?? desktopProgram(services, 'gdbus');
  if (!program) return [];
  const current = services.env.XDG_CURRENT_DESKTOP?.toLowerCase();
  const desktop = DESKTOPS.find((name) => current?.includes(name)) ?? 'freedesktop';
  const sleep = monitor
    ? ['--system', `type='signal',sender='${LOGIN}',member='PrepareForSleep'`]
    : ['monitor', '--system', '--dest', LOGIN, '--object-path', '/org/freedesktop/login1'];
  const lock = monitor
    ? [
        '--session',
        ...DESKTOPS.map((name) => `type='signal',interface='${screenSaverOf(name)}',member='ActiveChanged'`),
      ]
    : ['monitor', '--session', '--dest', screenSaverOf(desktop)];
  return (hasSession ? [sleep, lock] : [sleep]).map((args) => [program, args]);
}

/** Hears of sleep from the login manager and of the lock from the screen saver, where the desktop has them. */
export function watchPowerSignals(services: Services, emit: (event: PowerEvent) => void): void {
  for (const [program, args] of monitorsOf(services)) {
    const { stdout, stderr } = startCompanion(services, program, args);
    stderr?.resume();
    if (stdout) createInterface({ input: stdout }).on('line', signalReader(emit));
  }
}
