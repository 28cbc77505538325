import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { createWording } from '../src/accounts/failures/wording.ts';
import { createProcesses } from '../src/agents/main/processes/index.ts';
import { httpsClient } from '../src/base/main/https.ts';
import type { Services } from '../src/base/main/services.ts';
import type { InstructionTexts } from '../src/turns/instructions/index.ts';
import { createDirectRoad, type DirectPorts } from '../src/turns/main/direct/index.ts';
import { createSetting } from '../src/turns/main/setting.ts';
import type { Turn } from '../src/turns/main/turn.ts';
import { testServices } from './context.ts';
import { openSignIn } from './sign-in.ts';
import { type ModelReply, startAnthropic } from './standins/anthropic.ts';
import { turnOf } from './turns.ts';
import { openVault } from './vault.ts';
import { createWorld } from './world.ts';

/** Every text is its own name and the product's short one, so that a test can see order and treatment. */
const texts = () => new Proxy({} as InstructionTexts, { get: (_, name) => `<${String(name)} ZUV>` });

/** The direct road over the stand-in API, with the real sign-in, vault and processes, on the hand-driven clock. */
export async function openDirectRoad(services: Partial<Services> = {}) {
  const api = await startAnthropic();
  const world = createWorld();
  const endpoints = { ...testServices(world).endpoints, anthropicApi: api.origin, anthropicConsole: api.origin };
  // The caller's `services` are spread last, so a test can replace even the client and the
  // endpoints set here.
  const context = await openSignIn({ world, services: { https: httpsClient, endpoints, ...services } });
  // The expiry is the largest safe integer, so the session does not run out, however far a test
  // moves the clock.
  context.signIn.saveSession({ ...api.session, expires_at: Number.MAX_SAFE_INTEGER });
  const { vault, file: vaultFile } = openVault(context);
  const processes = createProcesses(context, { entornoFinalCompat: (env) => env });
  onTestFinished(processes.killAllRuns);
  // The ports made with `vi.fn` have a default answer that a test can replace or look into
  // afterwards. Unless a test says otherwise, `approveRun` approves with `once`.
  const ports = {
    signIn: context.signIn,
    vault,
    processes,
    texts,
    setting: createSetting(context, texts),
    effort: { esfuerzoDe: vi.fn<DirectPorts['effort']['esfuerzoDe']>(() => 'xhigh') },
    models: { anthropicModel: () => 'claude-opus-9' },
    wording: createWording({ accountsPage: '', sessionReset: () => null, now: context.services.clock.now }),
    citations: { sinNotas: vi.fn<DirectPorts['citations']['sinNotas']>((ctx) => ctx) },
    approveRun: vi.fn<DirectPorts['approveRun']>(async () => 'once'),
  };
  const { runTurnAnthropic } = createDirectRoad(context, ports);
  const project = join(world.home, 'project');
  mkdirSync(project);

  // `fields` come after `cwd`, so a turn can also be run in another folder.
  const run = (fields: Partial<Turn> = {}) => runTurnAnthropic(turnOf({ cwd: project, ...fields }));

  /** What the model gets back for these calls, made in one turn. */
  async function results(use: ModelReply['use'], fields?: Partial<Turn>): Promise<string[]> {
    // The scripted reply must be set before the turn starts. The results of its calls travel in a
    // later request, which is why the last one is read; with no request, or none carrying results,
    // the list is empty.
    api.script({ use });
    await run(fields);
    return api.requests.at(-1)?.results ?? [];
  }

  return { ...context, ...ports, api, home: world.home, project, vaultFile, run, results };
}
