/*
 * Checks that a turn fails with FOLDER_GONE when its project folder is deleted while the turn
 * waits, and that no agent is started in its place. Each test holds the turn at a known point with
 * a gate or an occupied slot, deletes the folder, and then lets the turn go on. The order matters:
 * the wait must have been reached before the folder goes, which the polls make certain for the CLI
 * houses. The direct road is held at the renewal of its sign-in instead.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { HOUSES, MODELS, openTurns } from '../../../test/agent-work.ts';
import { setWaits } from '../../../test/attempts.ts';
import { openChat } from '../../../test/chat.ts';
import { openDirectRoad } from '../../../test/direct-road.ts';
import { put } from '../../../test/files.ts';
import { startAccountsService } from '../../../test/standins/accounts.ts';
import { createWorld } from '../../../test/world.ts';
import { waits as accountWaits } from '../../accounts/waits.ts';
import { FOLDER_GONE } from '../folder-gone.ts';

const FAILED = { ok: false, error: FOLDER_GONE, safeToReplay: true, needsUser: true };
/** Too little memory for a second agent. */
const ONE_SLOT = { 'proc/meminfo': 'MemTotal: 1000 kB\nMemAvailable: 50 kB\n' };

/**
 * Gives the chat a folder of its own inside the world, so that it can be deleted without touching
 * the rest.
 */
async function setUp(house: (typeof HOUSES)[number]) {
  const world = createWorld();
  const service = await startAccountsService();
  const { channels, agents } = await openTurns(world, service);
  onTestFinished(agents.processes.killAllRuns);
  world.codex.signIn();
  const project = join(world.folder, 'project');
  mkdirSync(project);
  const { say } = openChat(channels, { model: MODELS[house], cwd: project });
  return {
    ...{ world, service, agents, say },
    runs: () => world[house].runs('turn').length,
    loseFolder: () => rmSync(project, { recursive: true }),
    /** Holds the only slot until `open('over')`. */
    async occupySlot() {
      put(world.folder, ONE_SLOT);
      await expect.poll(agents.pressure.presionMemoria).toBe(2);
      // This chat is not given the project folder, so it survives the deletion. Its gate travels
      // in its own message and does not hold the turn under test.
      const other = openChat(channels, { model: MODELS[house] }).say(
        world[house].marker([{ do: 'gate', name: 'over' }]),
      );
      await expect.poll(() => world[house].runs('turn')[0]?.waitingAt).toBe('over');
      // Opens the gate and hands back the other chat's answer, so whoever awaits the call also
      // waits for that turn to end.
      return () => {
        world[house].open('over');
        return other;
      };
    },
  };
}

describe.each(HOUSES)('a turn of %s whose folder goes while it waits', (house) => {
  test('for an account fails, and nothing runs elsewhere', async () => {
    const { service, say, runs, loseFolder } = await setUp(house);
    service.script('credential', { gate: 'lease' });
    const answer = say('Hola');
    await expect.poll(() => service.requests.some(({ route }) => route === 'credential')).toBe(true);
    loseFolder();
    service.open('lease');
    expect(await answer).toMatchObject(FAILED);
    // Zero runs also rules out a launch in some other folder.
    expect(runs()).toBe(0);
  });

  test('for another try fails in the same way', async () => {
    setWaits(accountWaits, { firstLeaseRetry: 1, secondLeaseRetry: 1 });
    const { world, service, say, runs, loseFolder } = await setUp(house);
    // Gives the turn a further account to move to after the limit; the shortened waits make that
    // retry come quickly.
    service.accounts.push({ id: 3, provider: house });
    world[house].script([{ do: 'gate', name: 'limit' }, { do: 'limit' }]);
    const answer = say('Hola');
    await expect.poll(() => world[house].runs('turn')[0]?.waitingAt).toBe('limit');
    loseFolder();
    world[house].open('limit');
    expect(await answer).toMatchObject(FAILED);
    // The one run is the attempt that met the limit; the retry launched nothing.
    expect(runs()).toBe(1);
  });

  test('for a slot fails at its launch', async () => {
    const { agents, say, occupySlot, loseFolder } = await setUp(house);
    const release = await occupySlot();
    const answer = say('Hola');
    // The turn must already be queued when the folder goes, so that the check at the launch is
    // what finds it missing.
    await expect.poll(() => agents.slots.counts().waiting).toBe(1);
    loseFolder();
    await release();
    expect(await answer).toMatchObject(FAILED);
  });
});

test('so does one of the direct road, whose sign-in had to be renewed first', async () => {
  const { api, run, signIn, project } = await openDirectRoad();
  // An expiry of 0 is long past, so the turn has to renew its sign-in first and is held at the
  // gate.
  signIn.saveSession({ ...api.session, expires_at: 0 });
  api.scriptRefresh({ gate: 'refresh' });
  const turn = run();
  rmSync(project, { recursive: true });
  api.open('refresh');
  await expect(turn).rejects.toMatchObject({ message: FOLDER_GONE, safeToReplay: true });
  // No request was made to the model, which is why the turn may be replayed.
  expect(api.requests).toEqual([]);
});
