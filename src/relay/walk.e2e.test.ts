// An engine to which everything happens that can: whatever it was asked is done once and answered.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import type { Launch } from '../../test/app.ts';
import { engineWorld, launchEngine, turnOf } from '../../test/engine.ts';
import { isRunning } from '../../test/processes.ts';
import { randomFrom } from '../../test/random.ts';
import { engineEnv, startWebServer } from '../../test/relay.ts';
import { playAgent } from '../../test/standins/mind.ts';

const STEPS = 45;

/** A service that always starts again. */
function supervise(start: () => Promise<Launch>, ended: () => void) {
  let engine: Launch | undefined;
  let isOver = false;
  async function keepUp(): Promise<void> {
    while (!isOver) {
      engine = await start();
      // Before that of the launch, which ends the last one.
      onTestFinished(() => {
        isOver = true;
      });
      await engine.gone;
      engine = undefined;
      if (!isOver) ended();
    }
  }
  void keepUp();
  return () => engine;
}

const ENDS: ((engine: Launch) => Promise<unknown>)[] = [
  ({ kill }) => kill(),
  ({ main }) => main(({ context }) => context.shell.lifecycle.quit()),
  ({ main }) =>
    main(({ context }) => {
      const frozen = context.mainWin()?.evaluate('for (;;);');
      void frozen?.catch(() => {});
    }),
];

test.each([1, 2])('each turn is answered, none runs twice, and no agent is left (%i)', async (seed) => {
  const random = randomFrom(seed);
  const world = engineWorld();
  const env = engineEnv(world);
  const web = startWebServer(env.ZUV_ENGINE_SOCKET ?? '');
  onTestFinished(web.cut);

  const runsOf = (name: string) => world.claude.runs('turn').filter(({ stdin }) => stdin.includes(`Tarea ${name}.`));
  playAgent(world.claude, ({ stdin }) => [
    { do: 'run', command: 'npm publish' },
    { do: 'delay', ms: random.below(1500) },
    { do: 'say', text: `Hecha ${/Tarea (t\d+)\./.exec(stdin)?.[1]}.` },
  ]);

  /** When each engine ended, and whose answers it had by then. */
  const ends: { at: number; answered: Set<string> }[] = [];
  const answers = new Map<string, unknown>();
  const engine = supervise(
    () => launchEngine(world, env),
    () => {
      const onDisk = readdirSync(join(world.profile, 'relay-unacked')).map((name) => name.replace(/\.json$/, ''));
      ends.push({ at: Date.now(), answered: new Set([...onDisk, ...answers.keys()]) });
    },
  );
  const asked: Promise<void>[] = [];
  function ask(): void {
    const name = `t${asked.length}`;
    const answer = web.call('chat:send', [turnOf(`Tarea ${name}.`, name)], name);
    asked.push(answer.then(({ value }) => void answers.set(name, (value as { text: string }).text)));
  }

  await web.connect();
  const endAt = new Map(ENDS.map((end, index) => [10 + index * 12 + random.below(8), end]));
  for (let step = 0; step < STEPS; step++) {
    if (web.isCut()) await web.connect();
    const end = endAt.get(step);
    const running = engine();
    const dice = random.below(10);
    if (end && running) {
      await end(running).catch(() => {});
      web.say({ t: 'ping', id: 'p' });
      await running.gone;
    } else if (dice < 4) {
      ask();
    } else if (dice < 6) {
      // It does not know that the first one came.
      for (const frame of web.asked()) web.say(frame);
    } else if (dice < 7) {
      web.rules.confirms = !web.rules.confirms;
    } else if (dice < 9) {
      web.cut();
    } else {
      await pause(random.below(1000));
    }
  }

  web.rules.confirms = true;
  while (answers.size < asked.length) {
    if (web.isCut()) await web.connect();
    await pause(50);
  }
  expect([...answers].filter(([name, text]) => text !== `Hecha ${name}.`)).toEqual([]);
  expect(ends.length).toBeGreaterThanOrEqual(ENDS.length);
  for (const name of answers.keys()) {
    const [first, ...further] = runsOf(name).map(({ startedAt }) => startedAt);
    let before = first ?? expect.fail(`${name} never ran`);
    // Only the end of an engine that had no answer yet makes a turn run again.
    for (const again of further) {
      const cut = ends.find(({ at }) => before < at && at < again);
      expect(cut?.answered.has(name), `${name} ran twice`).toBe(false);
      before = again;
    }
  }
  await expect.poll(() => world.claude.runs('turn').filter(({ pid }) => isRunning(pid))).toEqual([]);
  const heldAfterCut = async () => {
    web.cut();
    return (await web.connect()).held;
  };
  await expect.poll(heldAfterCut).toEqual([]);
});
