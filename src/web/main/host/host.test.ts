/*
 * Checks the host against a test context whose window is a mock and whose clock is moved by hand.
 * The first group starts the whole gateway, sends it window events, and watches when it stops
 * listening and with which code the process would exit. The second builds only the page and the
 * host over a stubbed bridge, where the window's evaluate answers each script and notes its name
 * in calls. The order in which effects begin, are committed and end can be read from there. Work
 * that waits for the clock is begun first, then time is advanced, and only then is the result
 * awaited.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { authorizationRoutes, testContext } from '../../../../test/context.ts';
import { inputOf as journalled } from '../../../../test/crash/web.ts';
import { held } from '../../../../test/held.ts';
import { openDesk } from '../../../../test/web-desk.ts';
import { recordOf } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { WebServer } from '../../../base/main/services.ts';
import type { PageCapture, WebCommand } from '../../records.ts';
import { CalledOff } from '../gateway/failure.ts';
import type { BridgeHost, UploadedDocument } from '../ports.ts';
import { waits } from '../waits.ts';
import { createHost } from './gateway-host.ts';
import { startWebGateway } from './index.ts';
import { createPage } from './page.ts';

/**
 * Port 0 lets the system pick a free port. A test overrides only the setting that it is about.
 */
const SETTINGS: WebServer = {
  origin: 'https://zuv.example',
  port: 0,
  ownerUid: '1000',
  ownerFile: '',
  authorizationRoutes,
};

// The function that is returned runs after each test and gives the console back.
beforeEach(() => {
  for (const line of ['log', 'error'] as const) vi.spyOn(console, line).mockImplementation(() => {});
  return () => vi.restoreAllMocks();
});

function setUp(settings: Partial<WebServer> = {}) {
  const context = testContext({ services: { webServer: { ...SETTINGS, ...settings } } });
  const { services, window, world } = context;
  mkdirSync(join(services.folders.application, 'web'), { recursive: true });
  writeFileSync(join(services.folders.application, 'web', 'mirror.js'), '');
  const { desk, auth, backups } = openDesk(context);
  // The executions count as blocked and the agents as idle, so a refused recovery comes from what
  // the test itself has set going.
  const ports = {
    window,
    root: world.folder,
    executions: { pending: () => [], blocked: () => true, authorizeRetry: async () => {} } as never,
    freeze: vi.fn(),
    isIdle: vi.fn(() => true),
    titleOf: () => '',
    flush: vi.fn(async () => {}),
    pageState: () => [],
    endWork: vi.fn(async () => {}),
    auth,
    backups,
    useDesk: vi.fn(),
  };
  return { context, desk, window, ports, exit: context.shell.lifecycle.exit };
}

describe('serving browsers', () => {
  async function start(settings?: Partial<WebServer>) {
    const parts = setUp(settings);
    // The styles never arrive, and the start has to finish all the same.
    parts.window.addStyles.mockReturnValue(new Promise(() => {}));
    const serving = startWebGateway(parts.context, parts.ports);
    // Both events must follow the call, which listens for them, and precede the await, which would
    // otherwise wait for a page that never loads.
    parts.window.emit('navigation-start');
    parts.window.emit('load-finished');
    const gateway = await serving;
    // Registered at once, so the port is released even when an expectation fails.
    onTestFinished(gateway.close);
    return { ...parts, gateway };
  }

  test('a setting that is missing or wrong is told in words that mend it', async () => {
    // A real server holds a port, so that the last case meets a genuine EADDRINUSE.
    const taken = createServer();
    await new Promise<void>((listening) => taken.listen(0, '127.0.0.1', listening));
    onTestFinished(() => void taken.close());
    const { port } = taken.address() as { port: number };
    await expect(start({ ownerUid: 'ana' })).rejects.toThrow(
      /^Configured Linux owner installation required.*ZUV_WEB_OWNER_UID/,
    );
    for (const origin of ['', 'http://zuv.example']) await expect(start({ origin })).rejects.toThrow('ZUV_WEB_ORIGIN');
    await expect(start({ port })).rejects.toThrow(/EADDRINUSE.*ZUV_WEB_PORT/);
  });

  test.each(['navigation-start', 'process-gone', 'closed'])(
    'after "%s" everything begins anew, once, when the work has ended',
    async (ending) => {
      const { window, ports, exit, gateway } = await start();
      // Holding the end of the work open makes the order visible: the server no longer listens and
      // nothing new may begin, yet the process has not exited.
      const ended = held<void>();
      ports.endWork.mockReturnValue(ended.promise);
      window.emit(ending);
      // A second ending follows the first in each case, and must not freeze or exit again.
      window.emit('closed');
      await vi.waitFor(() => expect(gateway.server.listening).toBe(false));
      expect([ports.freeze.mock.calls.length, exit.mock.calls]).toEqual([1, []]);
      ended.end(undefined);
      await expect.poll(() => exit.mock.calls).toEqual([[1]]);
    },
  );

  test('a page that hangs in the middle of an input makes everything begin anew, once', async () => {
    const { context, exit, gateway } = await start();
    const steps = { validate: async () => {}, act: () => new Promise(() => {}) };
    const hanging = gateway.journal.execute('tab-one', journalled(1, { epoch: gateway.epoch }), steps);
    // The expectation is attached before time moves. A rejection that came earlier would have no
    // handler and would fail the run.
    const failed = expect(hanging).rejects.toThrow('deadline exceeded');
    // The input must be in the journal before the clock jumps, or its deadline would not have
    // begun to run.
    await expect.poll(gateway.journal.hasPending).toBe(true);
    await context.clock.advance(waits.effect);
    await failed;
    await expect.poll(() => exit.mock.calls).toEqual([[1]]);
  });

  test('a page that never comes does not leave a server that answers nobody', async () => {
    const { context, ports, exit } = setUp();
    // Not awaited: no window event is sent here, so only the passing of the load time can bring
    // about the exit.
    void startWebGateway(context, ports);
    await context.clock.advance(waits.load);
    await expect.poll(() => exit.mock.calls).toEqual([[1]]);
  });

  test('a quit waits for the input that is in hand, and takes no other', async () => {
    const { context, window, exit, gateway } = await start();
    const last = held<void>();
    const done = gateway.journal.observe(() => last.promise);
    const quitting = context.shell.emit('before-quit');
    // Half of the allowed time has gone by, so the quit is still waiting for the work in hand and
    // the server still listens.
    await context.clock.advance(waits.lastInput / 2);
    expect(gateway.server.listening).toBe(true);
    last.end(undefined);
    await Promise.all([done, quitting]);
    // During a quit the closing of the window is expected, and must not lead to an exit with 1 as
    // it does above.
    window.emit('closed');
    expect([gateway.server.listening, exit.mock.calls]).toEqual([false, []]);
  });
});

describe('an input', () => {
  // Answers are looked up by the whole script, such as "zuvWebCommit()", while calls keeps what
  // stands before the first parenthesis, "zuvWebCommit". An Error among the answers is thrown.
  // Without an entry a commit succeeds and any other script gives true.
  function host(answers: Record<string, unknown> = {}) {
    const parts = setUp();
    const { context, desk, window, ports } = parts;
    const { clock } = context;
    const calls: string[] = [];
    window.evaluate.mockImplementation(async (script) => {
      calls.push(script.replace(/\(.*/, ''));
      if (answers[script] instanceof Error) throw answers[script];
      return answers[script] ?? (script === 'zuvWebCommit()' ? { state: 'persisted', at: 1 } : true);
    });
    // The numbers tell the sources apart: 4 is the revision of an input, 5 the one marked after a
    // commit. The editor is at version 7 with n2 when first asked, and at 8 with n2 and n3 from
    // then on.
    const bridge = {
      dispatch: vi.fn<BridgeHost['dispatch']>(async () => ({ revision: 4, editorVersion: 2 })),
      validate: async () => ({ ok: true }),
      mark: async () => ({ revision: 5 }),
      editorState: vi
        .fn<BridgeHost['editorState']>(async () => ({ node: 'n1', version: 8, attachments: ['n2', 'n3'] }))
        .mockResolvedValueOnce({ node: 'n1', version: 7, attachments: ['n2'] }),
      prepareFiles: vi.fn<BridgeHost['prepareFiles']>(async () => {}),
    } as unknown as BridgeHost;
    const restart = vi.fn();
    const page = createPage({ clock, window, bridge, flush: ports.flush });
    return { ...parts, calls, bridge, host: createHost(context, { ...ports, bridge, page, desk, restart }) };
  }

  const inputOf = (event: string) => ({ event, node: 'n1', data: {}, context: '' }) as unknown as WebCommand;

  test('counts once chats and page are saved, with those before it, and a mere movement saves nothing', async () => {
    const { host: served, calls, ports, context } = host();
    const free = () => {};
    expect(await served.dispatch(inputOf('mousedown'), free)).toMatchObject({ state: 'interaction', revision: 4 });
    // A focusin alone needs no saving, but it joins the mousedown before it, whose change stays
    // noted. One save then covers both.
    await served.dispatch(inputOf('focusin'), free);
    expect(ports.flush).not.toHaveBeenCalled();
    const saved = served.save();
    await context.clock.advance(0);
    expect(await saved).toEqual({ state: 'persisted', at: 1, revision: 5 });
    const [begun, ended] = ['Begin', 'End'].map((name) => calls.filter((call) => call === `api.web${name}Effects`));
    expect([ports.flush.mock.calls.length, begun?.length, ended?.length]).toEqual([1, 1, 1]);
    // After a scroll alone no change is noted, so save lets the page settle and returns an empty
    // result without a commit.
    calls.length = 0;
    await served.dispatch(inputOf('scroll'), free);
    expect(await served.save()).toEqual({});
    expect(calls).not.toContain('zuvWebCommit');
  });

  test('whose tab has lost control leaves those before it to be saved', async () => {
    const { host: served, bridge, calls, context } = host();
    await served.dispatch(inputOf('click'), () => {});
    // A CalledOff says that this input has not acted. The effects of the first click stay open,
    // and the save that follows still commits them and ends them last.
    vi.mocked(bridge.dispatch).mockRejectedValueOnce(new CalledOff(409, 'lost'));
    await expect(served.dispatch(inputOf('click'), () => {})).rejects.toThrow('lost');
    const saved = served.save();
    await context.clock.advance(0);
    expect([(await saved).state, calls.at(-1)]).toEqual(['persisted', 'api.webEndEffects']);
  });

  test('that cannot be saved tells why, and until that is made up for the next is refused before it acts', async () => {
    const failure = new Error('Error: No se pudo guardar el estado\n    at commit (index.js:1)');
    const answers: Record<string, unknown> = { 'zuvWebCommit()': failure };
    const { host: served, calls, context } = host(answers);
    // Turns success and failure alike into text, and handles the rejection before the clock moves.
    const outcome = async (work: Promise<unknown>) => {
      const told = work.then(
        () => 'fine',
        ({ status, message }) => `${status} ${message}`,
      );
      await context.clock.advance(0);
      return told;
    };
    const refusal = /^507 No se pudo guardar el estado\. Si el disco/;
    await served.dispatch(inputOf('click'), () => {});
    expect(await outcome(served.save())).toMatch(refusal);
    expect(calls.at(-1)).toBe('api.webEndEffects');
    expect(await outcome(served.validateTarget(inputOf('click')))).toMatch(refusal);
    // A scroll skips the check for an unfinished save, so it passes while a click is refused.
    expect(await outcome(served.validateTarget(inputOf('scroll')))).toBe('fine');
    calls.length = 0;
    // The mousemove opens the effects, and the commit tried again for the click runs within them.
    // That is why they begin once and not twice.
    await served.dispatch(inputOf('mousemove'), () => {});
    expect(await outcome(served.validateTarget(inputOf('click')))).toMatch(refusal);
    expect(calls.filter((call) => call === 'api.webBeginEffects')).toHaveLength(1);
    await served.save();
    delete answers['zuvWebCommit()'];
    calls.length = 0;
    // The first click makes up for the failed commit. The second finds nothing left to make up
    // for, so two validations bring one commit.
    for (let input = 0; input < 2; input++) {
      expect(await outcome(served.validateTarget(inputOf('click')))).toBe('fine');
    }
    expect(calls.filter((call) => call === 'zuvWebCommit')).toHaveLength(1);
  });

  const file: UploadedDocument = {
    name: 'a.txt',
    type: 'text/plain',
    node: 'n1',
    context: '',
    bytes: Buffer.from('ñ'),
  };

  test('that brings a file counts once the page has taken that very file', async () => {
    const { host: served, window, context } = host({ 'zuvWebSemanticContext()': 'here' });
    // The place is the hash of the page's context, as below, so this one matches nothing and the
    // upload is refused as out of date.
    const gone = served.upload({ ...file, context: 'gone' }, () => {});
    await expect(gone).rejects.toThrow(new CalledOff(409, 'Vista obsoleta'));
    async function upload(ok: boolean): Promise<unknown> {
      // Forgets the sends of an earlier upload, so that the last call carries this one's ticket.
      window.send.mockClear();
      const here = { ...file, context: sha256Hex('here') };
      // The failure becomes the result, so both outcomes can be compared as values and no
      // rejection is left unhandled.
      const answer = served.upload(here, () => {}).catch((failure) => failure);
      await context.clock.advance(0);
      const { ticket } = recordOf(window.send.mock.lastCall?.[1]);
      // A result for a different ticket arrives first and says that it failed. Were it taken for
      // this one, the upload that succeeds would be refused.
      context.send('zuv:web-upload-result', { ticket: 'another', ok: false });
      context.send('zuv:web-upload-result', { ticket, ok });
      await context.clock.advance(0);
      return answer;
    }
    expect(await upload(true)).toEqual({
      state: 'persisted',
      at: 1,
      revision: 5,
      editor: { node: 'n1', from: 7, to: 8, added: ['n3'] },
    });
    // Nothing has happened, so the user need not look into it.
    expect(await upload(false)).toEqual(new CalledOff(409, 'El adjunto no se pudo entregar'));
  });

  test('right after a menu has opened finds it where the browser has been told that it stands', async () => {
    const { host: served, window, bridge } = host();
    // The place changes while the page is copied. The first copy is made for "chat", the second
    // look finds "menu", and so the host copies again; now both looks agree and that copy is
    // returned.
    let place = 'chat';
    window.evaluate.mockImplementation(async () => place);
    bridge.snapshot = vi.fn(async (context) => {
      place = 'menu';
      return { context } as PageCapture;
    });
    expect(await served.snapshot([])).toMatchObject({ context: sha256Hex('menu') });
  });

  test('cannot make the window smaller or larger than the page can be', async () => {
    const { host: served, window } = host();
    await served.viewport({ width: 100, height: 100 });
    // Each side is limited by itself: 100 by 100 becomes 360 by 400, and 5000 by 3000 becomes 3840
    // by 2160.
    await served.viewport({ width: 5000, height: 3000 });
    expect(window.setContentSize.mock.calls).toEqual([[{ width: 360, height: 400 }], [{ width: 3840, height: 2160 }]]);
  });

  test('"Detener todo" has stopped the agents also when the disk is full, and whoever waits for a folder', async () => {
    const { host: served, desk, ports } = host({ 'zuvWebStop()': { stopped: 2, loopsPaused: 0 } });
    // The flush fails after the agents have been stopped, so its error is dropped and the counts
    // are still returned.
    ports.flush.mockRejectedValue(new Error('disk full'));
    const asked = desk.pickFolder({ title: '', buttonLabel: '' });
    // The question has to be open before the stop, which dismisses it and so answers whoever asked
    // with null.
    await vi.waitFor(() => expect(desk.isAsking()).toBe(true));
    expect(await served.stop()).toEqual({ stopped: 2, loopsPaused: 0 });
    expect(await asked).toBeNull();
    expect(ports.auth.close).toHaveBeenCalled();
  });

  test('that answers the server’s own question counts once the page has saved what it did with it', async () => {
    const { host: served, desk, bridge, calls, context } = host();
    bridge.snapshot = async () => ({}) as PageCapture;
    const asked = desk.pickFolder({ title: 'Dónde', buttonLabel: '' });
    await vi.waitFor(() => expect(desk.isAsking()).toBe(true));
    const { native, auth } = await served.snapshot([]);
    expect([native?.title, auth]).toEqual(['Dónde', null]);
    // The agents are idle and no sign-in is open, so the open question alone refuses the recovery.
    expect((await served.prepareRecovery().catch(({ message }) => message)) as string).toContain('operación activa');
    const answer = { action: 'choose', id: native?.id, folder: native?.defaultFolder };
    await served.validateNative(answer, inputOf('native'));
    // Clears what the snapshot and the validation have called, so that only the answer's own steps
    // remain to be compared.
    calls.length = 0;
    const done = served.native(answer, () => {});
    await context.clock.advance(0);
    expect([await done, await asked]).toEqual([{ ok: true, revision: 5 }, context.world.root]);
    expect(calls.filter((call) => /Effects|Commit/.test(call))).toEqual([
      'api.webBeginEffects',
      'zuvWebCommit',
      'api.webEndEffects',
    ]);
    // Without a guard the desk acts directly: listing folders opens no effects and commits
    // nothing.
    expect(await served.native({ action: 'list' })).toMatchObject({ current: { path: context.world.root } });
  });
});
