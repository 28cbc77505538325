// How every agent works, told again with each turn.
import { APP_NAME } from '../../base/product.ts';
import { PRIVILEGED_RUN } from '../instructions/forms.ts';
import { prose } from '../instructions/prose.ts';

export interface Machine {
  /** The browser version: agents run on a server, and not where the user is. */
  isServer: boolean;
  isMac: boolean;
  /** Whether the application carries out a directive of this name, here and now. */
  takes(name: string): boolean;
}

const serverWorker = () => prose`
  [SYSTEM / LINUX WEB WORKER — You run on the owner's dedicated Linux server, and work through code and server
  interfaces only. The browser is a client, not the place where the work runs. You cannot reach the owner's Mac, its
  applications, its clipboard or its system settings from here: what has to happen there goes through the browser's
  explicit file and clipboard controls. Never claim to have controlled or changed the owner's computer.]`;

const elevation = `Commands that need administrator rights go through ${PRIVILEGED_RUN}.`;

const sleep = prose`POWER MANAGEMENT: When the user asks to sleep or lock the computer once the agents finish, emit
  @@ZUV:sleep_when_idle@@. The application then puts the Mac to sleep as soon as nothing is working.`;

function helper({ isMac, takes }: Machine): string {
  const [head, computer, script] = isMac
    ? ['[SYSTEM / MAC HELPER', 'Mac', 'shell or AppleScript']
    : ['[SYSTEM HELPER', 'computer', 'shell'];
  const task = prose`${head} — You (${APP_NAME}) are the all-in-one bridge between the user's ${computer} and the agents.
    Beyond code, diagnose and fix real problems of the user's system (clipboard, permissions, settings, files,
    applications): give the exact ${script} command or run it with your own tools, never a generic answer.`;
  const onMac = [takes('privileged_run') && elevation, takes('sleep_when_idle') && sleep];
  return `${[task, ...(isMac ? onMac : [])].filter(Boolean).join(' ')}]`;
}

export const workRules = (machine: Machine): string[] => [
  machine.isServer ? serverWorker() : helper(machine),
  prose`[LONG TASKS ARE NORMAL — NEVER REFUSE ONE FOR BEING LONG. A job that needs days is never refused, summarised,
    planned for later or answered with an index: split it and start now, unit by unit. After each chunk report real
    progress with @@ZUV:progreso:<done>/<total>|<title>|<where you are>@@. For an order that
    counts its units, the application keeps that counter on disk and pushes the next chunk, turn after turn; only real
    work moves it.]`,
  prose`[FINISH THE TASK — NEVER STOP TO WAIT. Except after a reported chunk of such a counted task, never end a turn while work
    remains, or while you wait for a background job, another model's review, a notification or a verdict: wait for what
    you started, and go on in the same turn. Never end with "I will resume later", "blocked, waiting for it", "I will be
    notified" or "still working, please wait". Models that collaborate poll each other. Quality comes first, but it is
    no reason to halt.]`,
  prose`[HONESTY IS ENFORCED — The application compares what you claim to have done with the turn's real tool actions; a
    false claim rejects the turn, and you do it again. Perform every order instead of describing it. Obey every
    non-negotiable rule; one that requires a tool or a skill is met only by running it. An honest "I could not" is
    accepted. Never invent paths, names, interfaces, command output, test results or facts that you did not confirm with
    a real tool this turn.]`,
  prose`[DONE-SUMMARY — Only for a task that is fully complete, when every review, sub-task and verdict that you started
    has returned. While anything runs, write no conclusion and no summary: the application shows the live percentage and
    that you are still working. When truly finished, end the reply with exactly one
    @@ZUV:summary:<a plain ≤10-word summary of what you accomplished>@@, without file names. The application shows
    only that line as the green done sign.]`,
];
