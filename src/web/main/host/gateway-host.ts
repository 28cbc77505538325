// Ties the gateway to the page: each input acts there, and counts once all that came of it is on disk.
import { join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { PageStorage, ShellWindow } from '../../../shell/index.ts';
import type { CommandResult, PageCapture, WebCommand } from '../../records.ts';
import type { WebDesk } from '../desk/index.ts';
import { CalledOff, HttpFailure } from '../gateway/failure.ts';
import { createAuthenticator, OWNER_FILE } from '../owner.ts';
import type { AuthBroker, BridgeHost, GatewayHost, Guard } from '../ports.ts';
import type { Executions } from '../stores/executions.ts';
import type { Page } from './page.ts';
import { createUploads } from './uploads.ts';

/** Inputs that change nothing that has to be saved. */
const INTERACTIONS = ['pointermove', 'mousemove', 'scroll', 'focusin', 'compositionstart', 'compositionupdate'];

const SIZE = { width: [360, 3840], height: [400, 2160] } as const;
const BEFORE_RESTART = 100;

const conflict = (message: string) => new HttpFailure(409, message);

const clamp = (value: number, [least, most]: readonly [number, number]) => Math.min(most, Math.max(least, value));

export interface HostPorts {
  window: ShellWindow;
  /** The data root. */
  root: string;
  executions: Executions;
  /** Lets no execution begin from now on. */
  freeze(): void;
  /** Whether no agent, and no program of one, is at work. */
  isIdle(): boolean;
  /** The title of a chat; empty where there is none. */
  titleOf(convId: string): string;
  /** Waits for the chats to be on disk. Rejects when they are not. */
  flush(): Promise<void>;
  /** What the page keeps in its storage. */
  pageState: PageStorage['read'];
  /** Ends the agents and lets the stores write. */
  endWork(): Promise<void>;
  auth: AuthBroker;
  /** Has the desk take the desktop's place from now on. */
  useDesk(desk: WebDesk): void;
}

interface Parts extends Pick<HostPorts, 'window' | 'executions' | 'freeze' | 'isIdle' | 'titleOf' | 'flush' | 'auth'> {
  bridge: BridgeHost;
  page: Page;
  desk: WebDesk;
  restart(reason: string): void;
}

export function createHost(context: MainContext, parts: Parts): GatewayHost {
  const { services, profile, shell, logError } = context;
  const { clock, webServer } = services;
  const { window, bridge, page, desk, auth, executions, flush } = parts;
  const uploads = createUploads(context, { window, bridge, page });

  /** Set between the first input of several and the moment when all that came of them is saved. */
  let unsaved: { isChange: boolean } | undefined;

  async function dispatch(command: WebCommand, guard: Guard): Promise<CommandResult> {
    const earlier = unsaved;
    try {
      const [place] = await Promise.all([page.place(), unsaved ?? page.beginEffects()]);
      unsaved ??= { isChange: false };
      const { revision, editorVersion, prevented, released } = await bridge.dispatch(command, place, guard);
      unsaved.isChange ||= !INTERACTIONS.includes(command.event) && !released;
      return { state: 'interaction', revision, editorVersion, prevented };
    } catch (failure) {
      // An input that has not acted leaves those before it to be saved.
      if (!earlier || !(failure instanceof CalledOff)) endEffects();
      throw failure;
    }
  }

  function endEffects(): void {
    unsaved = undefined;
    page.endEffects();
  }

  async function save(): Promise<Partial<CommandResult>> {
    try {
      if (unsaved?.isChange) return await page.commit();
      await page.settle();
      return {};
    } finally {
      endEffects();
    }
  }

  /**
   * Copies the page with the place that it shows. A menu that opens meanwhile must not stand under the place before it:
   * the first key for it would be refused.
   */
  async function capture(held: string[]): Promise<PageCapture> {
    const place = await page.place();
    const view = await bridge.snapshot(place, held);
    return (await page.place()) === place ? view : capture(held);
  }

  return {
    ready: () => bridge.ready,
    authenticate: createAuthenticator(services, {
      file: webServer.ownerFile || join(profile, 'web', OWNER_FILE),
      uid: webServer.ownerUid,
      logError(line) {
        console.error(line);
        logError(line);
      },
    }),
    async snapshot(held) {
      return { ...(await capture(held)), ...desk.state(), auth: auth.state() };
    },
    async validateTarget(command) {
      if (!INTERACTIONS.includes(command.event)) await page.checkSaving(unsaved !== undefined);
      return bridge.validate(command, await page.place());
    },
    dispatch,
    save,
    async validateNative(action, command) {
      await page.checkSaving();
      return desk.validate(action, command, await page.place());
    },
    native(action, guard) {
      if (!guard) return desk.perform(action);
      return page.withEffects(async () => {
        guard();
        const answer = await desk.perform(action);
        return { ...answer, revision: (await page.commit()).revision };
      });
    },
    async validateUpload({ node, context }) {
      await page.checkSaving();
      return bridge.validateFiles({ node, context }, await page.place());
    },
    upload: (file, guard) => page.withEffects(() => uploads.deliver(file, guard)),
    async viewport({ width, height }) {
      window.setContentSize({ width: clamp(width, SIZE.width), height: clamp(height, SIZE.height) });
      return { ok: true };
    },
    cancelGestures: bridge.cancelGestures,
    async stop() {
      // An agent may wait for the answer, and would go on with it.
      desk.dismiss();
      auth.close();
      const stopped = await page.stopAll();
      // The agents have ended, also on a full disk. What a stop could not note there, the page has told.
      await attemptAsync(flush);
      return stopped;
    },
    onEffectTimeout: () => parts.restart('The page has not finished an input in time'),
    recovery: () => executions.pending().map((one) => ({ ...one, title: parts.titleOf(one.convId) || undefined })),
    async prepareRecovery() {
      const isBusy = !parts.isIdle() || desk.isAsking() || auth.state() !== null;
      if (!executions.blocked() || isBusy) throw conflict('Espera a que termine la operación activa');
      if (!(await page.isIdle())) throw conflict('Espera a que termine el guardado activo');
      await page.withEffects(page.commit);
      if (!parts.isIdle() || !(await page.isIdle())) throw conflict('La ejecución cambió durante el guardado');
    },
    async authorizeRecovery(reqIds) {
      await executions.authorizeRetry(reqIds);
      parts.freeze();
    },
    restartRecovery: () => void clock.after(BEFORE_RESTART, () => shell.lifecycle.exit(0)),
  };
}
