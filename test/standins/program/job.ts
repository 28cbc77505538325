import type { Action, Quota, Refusal, Usage } from '../scenario.ts';
import type { Command, State } from '../state.ts';
import { STDOUT, write } from './output.ts';

/** One turn in one program's words: every method answers what goes to standard output. */
export interface Turn {
  begin(prompt: string): string;
  say(text: string): string;
  think(text: string): string;
  /** `cut`: what a program that is told to exit says of the call before it does. */
  act(action: Action): { start: string; end: string; cut?: string };
  quota(quota: Quota): string;
  refuse(refusal: Required<Refusal>): string;
  /** Absent where the program knows no such thing. */
  sendOn?(hook?: string): string;
  /** Tells what stands in place of `begin` and the whole turn when a hook refuses the prompt. */
  block?(prompt: string, reason: string): string;
  finish(answer: string): string;
}

export interface TurnJob {
  command: 'turn';
  session: string;
  /** A prompt given as an argument; without one, standard input is read. */
  prompt?: string;
  rules?: string;
  /** Why the turn cannot begin, in the program's words. */
  obstacle?: string;
  open(usage: Usage): Turn;
}

/** Every other command; `perform` answers the exit code. */
export interface Errand {
  command: Exclude<Command, 'turn'>;
  /** Printed before the scenario. */
  opening?: string;
  perform(): number;
}

/** What the arguments ask for. */
export type Job = TurnJob | Errand;

export function errand(command: Errand['command'], answer: () => string): Errand {
  return {
    command,
    perform() {
      write(STDOUT, `${answer()}\n`);
      return 0;
    },
  };
}

export function updateErrand(state: State): Errand {
  return errand('update', () => {
    const { version, latest = version } = state.settings();
    if (latest === version) return `Already up to date (${version})`;
    state.change({ version: latest });
    return `Successfully updated from ${version} to version ${latest}`;
  });
}

/** Loading `node:crypto` would cost every run a few milliseconds. */
export function uuid(): string {
  return 'xxxxxxxx-xxxx-4xxx-8xxx-xxxxxxxxxxxx'.replace(/x/g, () => Math.floor(Math.random() * 16).toString(16));
}

export const seconds = (ms: number) => Math.floor(ms / 1000);

/** "3:05 PM", in local time. */
export function clockTime(date: Date): string {
  const hours = date.getHours();
  return `${hours % 12 || 12}:${String(date.getMinutes()).padStart(2, '0')} ${hours < 12 ? 'AM' : 'PM'}`;
}
