// The real engine: Chromium with its page, agents of scripted programs, and a web server on the socket.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished } from 'vitest';
import type { ProgressEvent } from '../src/turns/records.ts';
import { MODELS } from './agent-work.ts';
import { type Launch, launchApp } from './app.ts';
import { pointAtRoot } from './profile.ts';
import { engineEnv, startWebServer } from './relay.ts';
import { createWorld, type World } from './world.ts';

export function engineWorld(): World {
  const world = createWorld();
  pointAtRoot(world);
  // This user has signed in, in a terminal. Nobody signs in to the engine itself.
  world.claude.signIn();
  return world;
}

/** An engine that soon gives up a silent page. Nobody is connected yet. */
export function launchEngine(world: World, env = engineEnv(world)): Promise<Launch> {
  return launchApp({
    world,
    env,
    output: join(world.folder, 'output'),
    before: ({ waits }) => Object.assign(waits.relay, { healthLook: 200, pageSilence: 1500 }),
  });
}

/** What a chat of its own asks of `claude`. */
export const turnOf = (content: string, reqId: string) => ({
  reqId,
  convId: `chat-${reqId}`,
  model: MODELS.claude,
  messages: [{ role: 'user', content }],
});

/** Starts an engine with its web server there. */
export async function startEngine(world = engineWorld()) {
  const env = engineEnv(world);
  const engine = await launchEngine(world, env);
  const web = startWebServer(env.ZUV_ENGINE_SOCKET ?? '');
  onTestFinished(web.cut);
  const hello = await web.connect();
  const runs = () => world.claude.runs('turn');
  return {
    ...engine,
    web,
    hello,
    turn: (content: string, reqId: string, id?: string) => web.call('chat:send', [turnOf(content, reqId)], id),
    runs,
    /** The agent stands at the gate "work", and the engine knows of the command that it ran before. */
    async isAtWork(command: string) {
      await expect.poll(() => runs().at(-1)?.waitingAt, { timeout: 30_000 }).toBe('work');
      const summaries = () => web.events.map(({ args }) => (args as ProgressEvent[])[0]?.summary);
      await expect.poll(summaries).toContain(`Running: ${command}`);
    },
    printed: () => readFileSync(join(world.folder, 'output'), 'utf8'),
  };
}
