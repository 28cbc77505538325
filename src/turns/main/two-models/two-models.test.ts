import { describe, expect, it, vi } from 'vitest';
import { manualClock } from '../../../../test/clock.ts';
import { historyOf, promptOf, turnOf } from '../../../../test/turns.ts';
import { ACCIONES_INCOMPLETAS } from '../../../accounts/failures/external-kill.ts';
import type { ModelSelection } from '../../../accounts/main/models/index.ts';
import type { ClaudeRun } from '../../../agents/main/claude/index.ts';
import type { CodexRun } from '../../../agents/main/codex/index.ts';
import { markStopped } from '../../../agents/main/running-turns.ts';
import type { RunProgress, RunResult } from '../../../agents/records.ts';
import { type FailureFlags, type Turn, turnFailure } from '../turn.ts';
import { createTwoModels } from './index.ts';

type Reply = string | RunResult | Error | (() => RunResult);

interface Scene {
  turn?: Partial<Turn>;
  /** The house's answers, for one call each; after them it says nothing. */
  claude?: Reply[];
  gpt?: Reply[];
  selection?: Partial<ModelSelection>;
  loggedIn?: boolean;
  folderIsGone?: boolean;
}

const COMPARE = 'use both models';
const DEBATE = 'use both models and debate';
const ON_GPT = { model: 'gpt-5.4' };
const ABORTED = { text: '', aborted: true };

const failure = (flags: FailureFlags = {}) => turnFailure('boom', flags);
const line = (names: string) => `\n\n_Redezod implicados: ${names}_`;

function driver<Run>([...replies]: Reply[] = []) {
  const runs: Run[] = [];
  async function call(run: Run): Promise<RunResult> {
    const reply = replies[runs.push(run) - 1] ?? '';
    if (reply instanceof Error) throw reply;
    if (typeof reply === 'function') return reply();
    return typeof reply === 'string' ? { text: reply } : reply;
  }
  return { runs, call };
}

function setUp(message: string, scene: Scene = {}) {
  const claude = driver<ClaudeRun>(scene.claude);
  const gpt = driver<CodexRun>(scene.gpt);
  const events: RunProgress[] = [];
  const codexAuthInfo = vi.fn(() => ({ loggedIn: scene.loggedIn ?? true, email: '' }));
  const twoModels = createTwoModels({
    claudePrompt: claude.call,
    codexExec: gpt.call,
    signIn: { codexAuthInfo },
    continuation: { resumeEntry: () => undefined },
    setting: {
      systemString: (...parts) => parts.join('|'),
      carpetaDeTrabajo() {
        if (scene.folderIsGone) throw failure();
        return '';
      },
    },
    models: {
      selection: {
        selectedModelMain: null,
        selectedCodexModel: null,
        selectedClaudeModelMain: null,
        ...scene.selection,
      },
      mejorOpusDeLaApp: () => 'claude-opus-9',
      codexConfigModelId: () => 'gpt-5.5',
      gptModelName: () => 'GPT-5.5',
    },
  });
  const turn = turnOf({ messages: historyOf(message), onProgress: (event) => void events.push(event), ...scene.turn });
  return {
    turn,
    events,
    codexAuthInfo,
    claude: claude.runs,
    gpt: gpt.runs,
    applies: () => twoModels.applies(turn),
    run: () => twoModels.run(turn, promptOf({ lang: 'ENGLISH', carpetaDocs: '/docs' })),
  };
}

describe('the road', () => {
  it.each<[string, Scene, boolean]>([
    ['an ordinary turn', {}, true],
    ['a pinned model', { turn: { modelPinned: true } }, false],
    ['a review', { turn: { readOnly: true } }, false],
    ['a soft review', { turn: { readOnly: 'soft' } }, false],
    ['a signed-out Codex', { loggedIn: false }, false],
    ['an order in an earlier message', { turn: { messages: historyOf(COMPARE, COMPARE, 'Gracias') } }, false],
    ['an order that a note of the assistant follows', { turn: { messages: historyOf(COMPARE, '⚠ Cortado') } }, true],
  ])('for %s', (_, scene, applies) => {
    expect(setUp(COMPARE, scene).applies()).toBe(applies);
  });

  it('reads no sign-in for a message that wants one model', () => {
    const t = setUp('Hola');
    expect(t.applies()).toBe(false);
    expect(t.codexAuthInfo).not.toHaveBeenCalled();
  });

  it.each<[string | undefined, Partial<ModelSelection>, string, string]>([
    ['claude-sonnet-5', { selectedClaudeModelMain: 'claude-opus-5' }, 'claude-sonnet-5', 'gpt-5.5'],
    ['gpt-5.4', { selectedClaudeModelMain: 'claude-a', selectedModelMain: 'claude-b' }, 'claude-a', 'gpt-5.4'],
    [undefined, { selectedModelMain: 'claude-b' }, 'claude-b', 'gpt-5.5'],
    ['chatgpt', { selectedModelMain: 'chatgpt' }, 'claude-opus-9', 'gpt-5.5'],
    ['grok:grok-4', {}, 'claude-opus-9', 'gpt-5.5'],
  ])('chooses both models for a turn on %s', async (model, selection, cmodel, gmodel) => {
    const t = setUp(COMPARE, { turn: { model }, selection });
    await t.run();
    expect([t.claude[0]?.model, t.gpt[0]?.model]).toEqual([cmodel, gmodel]);
  });
});

describe('a compare', () => {
  it('gives both the same prompt, with the rules last, and credits only who worked', async () => {
    const t = setUp(COMPARE, { turn: { mode: 'manager' }, claude: [failure()], gpt: [' G '] });
    expect(await t.run()).toEqual({ text: `G${line('GPT-5.5')}`, tokens: 0, gptRan: true, hadAction: false });

    const { reqId } = t.turn;
    const prompt = t.claude[0]?.prompt;
    expect(prompt).toMatch(/^<convo><langNote><noteA><noteB><noteC>\n\n\[You are one of two.*\]<tailT>$/);
    expect(t.claude).toMatchObject([
      { reqId, cwd: '/project', mode: 'manager', langOv: 'ENGLISH', noTools: false, carpetaDocs: '/docs' },
    ]);
    expect(t.gpt).toMatchObject([
      { prompt, reqId: `${reqId}_g`, dir: '/project', sys: 'manager|ENGLISH|<instructions>', readOnly: false },
    ]);
    const both = ['Opus 5', 'GPT-5.5'];
    expect(t.events[0]).toEqual({ label: 'Asking Claude + ChatGPT…', tokens: 0, models: both });
    expect(t.events.slice(1).map(({ models }) => models)).toEqual([['Opus 5'], both, ['GPT-5.5'], ['GPT-5.5']]);
  });

  it.each<[string, Scene, string]>([
    ['Claude on Claude', { claude: ['C'], gpt: ['G'] }, `C${line('Opus 5 + GPT-5.5')}`],
    ['ChatGPT on Grok', { turn: { model: 'grok:4' }, claude: ['C'], gpt: ['G'] }, `G${line('Opus 9 + GPT-5.5')}`],
    [
      'a reply before an error',
      { turn: ON_GPT, claude: ['C'], gpt: [{ text: 'G', error: 'no' }] },
      `C${line('Opus 9')}`,
    ],
    ['a reply before a silence', { turn: ON_GPT, claude: ['C'], gpt: [' '] }, `C${line('Opus 9')}`],
    ['the failure of Claude', { claude: [failure()], gpt: [{ error: 'no' }] }, '(error de Claude: boom)'],
    ['the failure of ChatGPT', { turn: ON_GPT, gpt: [failure()] }, '(error de ChatGPT: boom)'],
    ['that nobody spoke', {}, '(sin respuesta)'],
    ['a reply without its signature', { claude: ['C\n\nI have the context.'] }, `C${line('Opus 5')}`],
  ])('shows %s', async (_, scene, text) => {
    expect((await setUp(COMPARE, scene).run()).text).toBe(text);
  });
});

it.each([COMPARE, DEBATE])('without a folder, an answer still counts, but errors are none: %s', async (message) => {
  const folderIsGone = true;
  await expect(setUp(message, { folderIsGone, claude: [failure()], gpt: [{ error: 'no' }] }).run()).rejects.toThrow(
    'boom',
  );
  expect((await setUp(message, { folderIsGone, gpt: ['G'] }).run()).text).toMatch(/^G/);
  expect(await setUp(message, { folderIsGone, claude: [failure({ actions: ['rm'] })] }).run()).toMatchObject({
    hadAction: true,
  });
});

describe('a debate', () => {
  it('has each answer the other, and the primary conclude without tools', async () => {
    const t = setUp(DEBATE, { claude: ['C1', 'C2', 'End'], gpt: ['G1', { error: 'no' }] });
    expect(await t.run()).toEqual({ text: 'End', tokens: 0, gptRan: true, hadAction: false });

    const { reqId } = t.turn;
    expect(t.events[0]?.label).toBe('Claude + ChatGPT debating…');
    expect(t.claude).toMatchObject([{ reqId }, { reqId, noTools: false }, { reqId: `${reqId}_fin`, noTools: true }]);
    expect(t.claude[0]?.prompt).toContain('You and ChatGPT');
    expect(t.claude[1]?.prompt).toMatch(/Discussion round 2\..*ChatGPT opened with:\n"""G1"""/);
    expect(t.gpt[1]?.prompt).toMatch(/Claude opened with:\n"""C1"""/);
    expect(t.claude[2]?.prompt).toContain(
      'Claude — apertura:\n"""C1"""\n\nChatGPT — apertura:\n"""G1"""\n\n' +
        'Claude — réplica:\n"""C2"""\n\nChatGPT — réplica:\n"""(error de ChatGPT: no)"""',
    );
    for (const { prompt } of [...t.claude, ...t.gpt]) expect(prompt).toMatch(/\]<tailT>$/);
  });

  it('concludes on ChatGPT in the read-only sandbox, where looking is no action', async () => {
    const t = setUp(DEBATE, { turn: ON_GPT, gpt: ['G1', 'G2', { text: 'End', hadAction: true, actions: ['ls'] }] });
    expect(await t.run()).toEqual({ text: 'End', tokens: 0, gptRan: true, hadAction: false });
    expect(t.gpt[2]).toMatchObject({ reqId: `${t.turn.reqId}_gfin`, readOnly: true });
    expect(t.claude).toHaveLength(2);
  });

  it.each<[string, Scene]>([
    ['C2', { claude: ['C1', 'C2', ''], gpt: ['G1', 'G2'] }],
    ['C1', { claude: ['C1', failure(), failure()], gpt: ['G1', 'G2'] }],
    ['G2', { claude: ['', '', '(Sin respuesta)'], gpt: ['G1', 'G2'] }],
    ['C1', { turn: ON_GPT, claude: ['C1'], gpt: ['', '', { text: 'half', error: 'no' }] }],
    ['⚠ Los dos modelos debatieron pero ninguno dejó una conclusión legible. Reenvía la tarea.', {}],
  ])('without a conclusion shows %s', async (text, scene) => {
    expect((await setUp(DEBATE, scene).run()).text).toBe(text);
  });
});

it("shows a failure's secret neither to the user nor to the other house", async () => {
  const claude = [new Error('refused\nAuthorization: Bearer sk-own-token')];
  const masked = '(error de Claude: refused Authorization: Bearer [redacted])';
  expect((await setUp(COMPARE, { claude }).run()).text).toBe(masked);

  const t = setUp(DEBATE, { claude });
  await t.run();
  expect(t.gpt[1]?.prompt).toContain(`"""${masked}"""`);
});

describe('work that has acted', () => {
  it.each<[string, Scene, boolean]>([
    ['an answer of Claude', { claude: [{ text: 'C', actions: ['a'] }] }, true],
    ['a failure of Claude', { claude: [failure({ hadAction: true })], gpt: ['G'] }, true],
    ['a failure of ChatGPT', { claude: ['C'], gpt: [{ error: 'no', hadAction: true }] }, true],
    ['a cut that told nothing', { claude: [failure({ externalKill: true, safeToReplay: false })], gpt: ['G'] }, false],
  ])('in %s is never safe to replay', async (_, scene, hadAction) => {
    expect(await setUp(COMPARE, scene).run()).toMatchObject({ hadAction, safeToReplay: false });
  });

  it.each([COMPARE, DEBATE])('is all listed when the system cuts %j before any answer', async (message) => {
    const claude = [failure({ actions: ['a', 'b', ACCIONES_INCOMPLETAS] })];
    const gpt = [{ error: 'cut', externalKill: true, actions: ['b', 'c'] }];
    await expect(setUp(message, { claude, gpt }).run()).rejects.toMatchObject({
      message: expect.stringContaining('El sistema cortó el proceso del agente, '),
      externalKill: true,
      safeToReplay: false,
      hadAction: true,
      actions: ['a', 'b', 'c', ACCIONES_INCOMPLETAS],
    });
  });
});

describe('a stop', () => {
  const acted = { text: 'G', actions: ['a'] };
  const stopped = { text: '', tokens: 0, aborted: true, gptRan: true, hadAction: true, safeToReplay: false };

  it.each<[string, string, Reply[], number]>([
    ['a compare', COMPARE, [ABORTED], 2],
    ['the first round', DEBATE, [ABORTED], 2],
    ['the second round', DEBATE, ['C1', ABORTED], 4],
    ['the synthesis', DEBATE, ['C1', 'C2', ABORTED], 5],
  ])('of %s without a mark, as when all runs are ended, starts nothing more', async (_, message, claude, calls) => {
    const t = setUp(message, { claude, gpt: [acted] });
    expect(await t.run()).toEqual({ ...stopped, actions: ['a'] });
    expect(t.claude.length + t.gpt.length).toBe(calls);
  });

  it('that no run has noticed counts too, and goes before a cut', async () => {
    function cutAndStopped(): RunResult {
      markStopped(manualClock(), 'unnoticed');
      return { error: 'cut', externalKill: true, actions: ['a'] };
    }
    const t = setUp(COMPARE, { turn: { reqId: 'unnoticed' }, gpt: [cutAndStopped] });
    expect(await t.run()).toEqual({ ...stopped, actions: ['a'] });
  });
});
