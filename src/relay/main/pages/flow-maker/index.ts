// «Crear con IA» on the web server's page of flows: one call of Claude without tools, in an empty folder.
import { join } from 'node:path';
import type { Accounts } from '../../../../accounts/main/index.ts';
import type { Agents } from '../../../../agents/main/index.ts';
import { _reqsPrioritarios, waitUnlessStopped } from '../../../../agents/main/running-turns.ts';
import type { RunResult } from '../../../../agents/records.ts';
import { attemptAsync } from '../../../../base/answer.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { Turns } from '../../../../turns/main/index.ts';
import { createAdmissions } from './admissions.ts';
import { createCreations } from './create.ts';

interface FlowMakerPorts {
  accounts: Pick<Accounts, 'leases' | 'settings' | 'models'>;
  agents: Pick<Agents, 'claudePrompt' | 'slots' | 'continuation'>;
  turns: Pick<Turns, 'reloj'>;
  /** Whether a provider's sign-in is there, on this computer. */
  hasSession(): boolean | Promise<boolean>;
}

const FOLDER = 'mac3-flujo-';

export function registerFlowMaker(context: MainContext, { accounts, agents, turns, hasSession }: FlowMakerPorts): void {
  const { services, profile, registry } = context;
  const { promises } = services.fs;
  const { leases, settings, models } = accounts;

  /** Leases a credential, always a new one: nobody tries again after a failure. */
  const lease = () => leases.withProviderLock('claude', () => leases.subscriptionsCredential('claude', true));

  function forget(reqId: string): void {
    _reqsPrioritarios.delete(reqId);
    agents.slots.releaseEarlyEntry(reqId);
    agents.continuation.forgetSession(reqId);
    turns.reloj.olvida(reqId);
  }

  /** Clears away the calls' folders. Only one is in use at a time, and a kill leaves it. */
  async function clearFolders(): Promise<void> {
    const folders = (await promises.readdir(profile)).filter((name) => name.startsWith(FOLDER));
    await Promise.all(folders.map((name) => promises.rm(join(profile, name), { recursive: true, force: true })));
  }

  async function corre(prompt: string, model: string, reqId: string): Promise<RunResult> {
    const cwd = await promises.mkdtemp(join(profile, FOLDER));
    // A person is waiting for it, so it goes ahead of background work.
    _reqsPrioritarios.add(reqId);
    try {
      return await leases.inTurn('claude', reqId, async () => {
        if (settings.activeKey()) await waitUnlessStopped(reqId, lease());
        return agents.claudePrompt({ prompt, model, cwd, reqId, noTools: true });
      });
    } finally {
      forget(reqId);
      await attemptAsync(clearFolders);
    }
  }

  const crea = createCreations({
    admissions: createAdmissions(services, join(profile, 'mac3-flujos-admitidas.txt')),
    reserva: () => models.selection.selectedClaudeModelMain,
    corre,
  });

  registry.handle('mac3:flujo-ia', async (request) => {
    const isConnected = settings.activeKey() !== '' || (await hasSession());
    return isConnected ? crea(request) : { ok: false, error: 'No hay ninguna cuenta de IA conectada.' };
  });
}
