import type { ChildProcess } from 'node:child_process';
import type { Socket } from 'node:net';
import { findProgram } from '../../../base/main/programs.ts';
import type { Services } from '../../../base/main/services.ts';

export const desktopProgram = ({ fs, env }: Services, name: string) => findProgram(fs, name, env.PATH);

/** Starts a program that may outlive the application. Resolves with its exit code; null when it could not run. */
export function launch(services: Services, program: string, args: string[]): Promise<number | null> {
  return new Promise((resolve) => {
    const child = services.spawn(program, args, { env: services.env, cwd: '/', stdio: 'ignore', detached: true });
    child.on('error', () => resolve(null));
    child.on('exit', resolve);
    child.unref();
  });
}

/** Starts a program that ends with the application, however that ends, and not with its terminal. */
export function startCompanion(services: Services, program: string, args: string[]): ChildProcess {
  const { spawn, env } = services;
  const child = spawn(program, args, { env, cwd: '/', stdio: ['ignore', 'pipe', 'pipe'], detached: true });
  child.on('error', () => {});
  if (child.pid === undefined) return child;
  // No hook runs when this process is killed, but its pipes close: the keeper then reads no line and ends the child.
  const keeper = spawn('/bin/sh', ['-c', 'read -r _ || kill "$0"', String(child.pid)], {
    env,
    cwd: '/',
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  keeper.on('error', () => {}).unref();
  (keeper.stdin as Socket | null)?.on('error', () => {}).unref();
  child.on('exit', () => keeper.stdin?.end('\n'));
  return child;
}
