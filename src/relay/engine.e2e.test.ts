// What the web server and its user rely on, with the real engine.
import { statSync } from 'node:fs';
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { startEngine } from '../../test/engine.ts';
import { filesIn } from '../../test/files.ts';
import { isRunning } from '../../test/processes.ts';
import { errorLog } from '../../test/profile.ts';
import { finderOf } from '../../test/secrets.ts';
import type { World } from '../../test/world.ts';

/**
 * The gate holds the agent after its command until a test opens "work". Where a test leaves it
 * shut, the agent cannot finish by itself, so its end must come from an abort, a kill or the
 * engine's own end.
 */
const ACTING = [
  { do: 'run', command: 'npm publish' },
  { do: 'gate', name: 'work' },
  { do: 'say', text: 'Publicado.' },
] as const;

// The id "one" stands for the same call throughout. The line is cut right after the request, twice
// while the agent works, and once more before the agent may finish.
test('a turn is answered once, whatever the line does before, during and after it', async () => {
  const { world, web, turn, runs, isAtWork, main } = await startEngine();
  world.claude.script([...ACTING]);
  const answer = turn('Publica', 'r1', 'one');
  web.cut();
  await web.connect();
  await isAtWork('npm publish');
  for (let times = 0; times < 2; times++) {
    web.cut();
    await web.connect();
  }
  // Without a confirmation the engine has to keep the answer. The line is already down when the
  // gate opens, so the turn ends while nobody is connected, and the answer has to wait for the
  // next connection.
  web.rules.confirms = false;
  web.cut();
  world.claude.open('work');
  await expect.poll(() => isRunning(runs()[0]?.pid ?? 0)).toBe(false);
  await web.connect();
  expect(await answer).toMatchObject({ ok: true, value: { ok: true, text: 'Publicado.' } });
  web.rules.confirms = true;
  // The same id comes once more after its answer. A second arrival proves that the kept answer was
  // sent again, and the single run that no second agent was started for it.
  void turn('Publica', 'r1', 'one');
  await expect.poll(() => web.arrivals.one).toBeGreaterThan(1);
  expect(runs()).toHaveLength(1);

  expect(await web.call('zuv:live-reqs', [])).toMatchObject({ ok: true });
  // This asks the main process directly, with a sender that looks like the page's main frame. It
  // is polled because the list may take a moment to become empty after the answer.
  await expect
    .poll(() =>
      main(({ context }) =>
        context.registry.receiver.invoke({
          channel: 'chat:left',
          args: [],
          sender: { window: context.mainWin() as never, mainFrame: true, url: context.mainWin()?.url ?? '' },
        }),
      ),
    )
    .toEqual([]);
  expect(errorLog(world)).toEqual([]);
});

test('the web server can read what it attached, send a long chat, and stop it', async () => {
  const { world, web, turn, runs, isAtWork } = await startEngine();
  const { value } = await web.call('attach:save', [{ name: 'a.txt', data: { b64: 'YQ==' } }]);
  const { path } = value as { path: string };
  // The mask removes the file type and leaves the permissions. With 644 another user can read the
  // file; with 711 that user can pass through the folder to a known path but cannot list it.
  expect([path, dirname(path)].map((place) => (statSync(place).mode & 0o777).toString(8))).toEqual(['644', '711']);

  world.claude.script([...ACTING]);
  // Four letters 500,000 times make a message of 2,000,000 characters.
  const answer = turn('Hola'.repeat(500_000), 'r1');
  await isAtWork('npm publish');
  await web.order('chat:abort', ['r1', 'lo detuviste tú']);
  // The call itself succeeded, so the outer ok is true, and the abort with its reason stands in
  // the value.
  expect(await answer).toMatchObject({ ok: true, value: { aborted: true, abortReason: 'lo detuviste tú' } });
  await expect.poll(() => isRunning(runs()[0]?.pid ?? 0)).toBe(false);
});

const SECRET = 'kÑ7+q/Zt0-Vb2~Rm9.Xw4_Lc8:Hf6=Jd1!Ps3?Gy5;Tn7,Ke9@Ua2%Wo4';
const ORDER = `@@ZUV:vault_set:${Buffer.from(JSON.stringify({ name: 'acceso', data: SECRET })).toString('base64')}@@`;

/** The application's own files that let somebody read the credential. */
function leaksIn({ profile, root }: World): string[] {
  const isReadable = finderOf(SECRET);
  const own = Object.entries({ ...filesIn(profile), ...filesIn(root) }).filter(([name]) => !/^zuv-codex/.test(name));
  // A readable file gives its name and any other an empty list, which flatMap drops, so a failed
  // expectation names the files.
  return own.flatMap(([name, text]) => (isReadable(String(text)) ? name : []));
}

test.each(['kill', 'quit'])(
  'after a %s no agent is left, and the repeated turn knows what it had done',
  async (way) => {
    const first = await startEngine();
    const { world, isAtWork } = first;
    // The answer to "done" is never confirmed, so this engine must leave it behind for the next
    // one, whose hello lists it as held.
    first.web.rules.confirms = false;
    world.claude.script([{ do: 'say', text: `Guardada.\n${ORDER}` }], [...ACTING]);
    expect(await first.turn('Guarda la clave', 'r0', 'done')).toMatchObject({
      value: { text: expect.stringContaining(ORDER) },
    });
    void first.turn('Publica', 'r1', 'cut');
    await isAtWork('npm publish');
    const agent = first.runs().at(-1)?.pid ?? 0;
    if (way === 'kill') await first.kill();
    else await first.main(({ context }) => context.shell.lifecycle.quit());
    await first.gone;
    expect(leaksIn(world)).toEqual([]);

    const next = await startEngine(world);
    expect(next.hello.epoch).not.toBe(first.hello.epoch);
    expect(next.hello.held).toEqual(['done']);
    await expect.poll(() => isRunning(agent)).toBe(false);
    // The id "cut" has no stored answer, so the new engine calls it unknown. That tells the web
    // server apart a lost call from a finished one, and the turn is sent again below.
    next.web.say({ t: 'reconcile', ids: ['done', 'cut'] });
    await expect
      .poll(() => next.web.frames().find(({ t }) => t === 'reconcile')?.states)
      .toMatchObject({ cut: 'unknown' });
    expect(await next.turn('Publica', 'r1', 'cut')).toMatchObject({ value: { ok: true, text: 'Done.' } });
    // Either heading will do: the command counts as done or as still under way, depending on what
    // was noted before the engine ended.
    expect(next.runs().at(-1)?.stdin).toMatch(/(?:Acciones ya ejecutadas|En marcha cuando se cortó).*npm publish/s);
  },
);

test.each(['hangs', 'crashes'])('an engine whose page %s ends with 1 and takes its agents along', async (way) => {
  const { world, web, turn, runs, isAtWork, main, exitCode, printed } = await startEngine();
  world.claude.script([...ACTING]);
  void turn('Publica', 'r1');
  await isAtWork('npm publish');
  // The function runs in the main process and cannot see this test's variables, so the case goes
  // in as an argument. The endless loop is not awaited, because its promise would hold up the
  // test.
  await main(({ context }, hangs) => {
    if (hangs)
      void context
        .mainWin()
        ?.evaluate('for (;;);')
        .catch(() => {});
    else context.mainWin()?.crash();
  }, way === 'hangs');
  // A page that hangs is noticed by its silence after a ping. A crash is reported by the window
  // itself and needs none.
  web.say({ t: 'ping', id: 'p' });
  expect(await exitCode).toBe(1);
  await expect.poll(() => isRunning(runs()[0]?.pid ?? 0)).toBe(false);
  expect(printed()).toMatch(way === 'hangs' ? /its page does not answer/ : /its page is lost/);
});
