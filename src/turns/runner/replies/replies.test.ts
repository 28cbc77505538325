import { expect, test } from 'vitest';
import { openRunner } from '../../../../test/runner.ts';
import { unjudged } from '../../../../test/unjudged.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { Directive, ReplyOutcome, Verdict } from '../../../outcome/reply-outcome.ts';

const SCREEN: readonly string[] = ['draw', 'drawLines', 'save', 'saveLayout'] satisfies (keyof ChatHost)[];

/** A runner of which each step that acts is noted in `steps`, once the first turn has its request. */
async function openTraced(outcome: Partial<ReplyOutcome> = {}, directives: Directive[] = []) {
  const steps: string[] = [];
  function traced<Part extends object>(part: Part, names?: readonly string[]): Part {
    const isNoted = (name: unknown) => !names || names.includes(String(name));
    return new Proxy(part, {
      get(target, name) {
        const value = Reflect.get(target, name);
        if (typeof value !== 'function' || !isNoted(name)) return value;
        return (...args: unknown[]) => {
          steps.push(String(name));
          return Reflect.apply(value, target, args);
        };
      },
    });
  }

  const api = traced({ replyStored: async () => ({ ok: true }) }) as never;
  const cardClaims = traced({ kbReclamaHechas() {}, kbCierreSiTarjetas: () => '' });
  const opened = openRunner({ outcome: traced({ ...unjudged, ...outcome }), api, cardClaims, directives });
  const { runner, chat, write } = opened;
  Object.assign(runner.checkpoints, traced({ ...runner.checkpoints }));
  Object.assign(runner.pauses, traced({ ...runner.pauses }));
  const talk = chat();
  await write({ ...talk, host: traced(talk.host, SCREEN) }, 'Pinta');
  steps.length = 0;
  return { ...opened, ...talk, steps };
}

test('a reply goes through its steps once, in this order', async () => {
  const run = (text: string, { actions }: { actions: string[] }) => {
    actions.push('saved a credential');
    return text.replace(/@@ZUV:vault_set:.*?@@/, '');
  };
  const other = {
    names: ['loop_create'],
    run(text: string) {
      steps.push('loop_create');
      return text;
    },
  };
  const { steps, asked, disk } = await openTraced({}, [other, { names: ['vault_set'], run }]);
  await asked[0]?.answer('Hecho\n@@ZUV:vault_set:eA==@@');
  expect(steps).toEqual([
    'preserveDirectiveIntent',
    'kbReclamaHechas',
    'completionForTurn',
    'settleDirectiveIntent',
    'completionForTurn',
    'aplicaProgreso',
    'applySummaryDirective',
    'completedTaskOutput',
    'verifyTurn',
    'verifyCompletion',
    'newTaskOutput',
    'draw',
    'commitActions',
    'drawLines',
    'persistCompletionDelivery',
    'replyStored',
    'continuaTareaLarga',
    'save',
    'runNnCheck',
    'runCritic',
    'saveLayout',
  ]);
  expect(disk.chats.get('c1')?.messages?.at(-1)).toMatchObject({ role: 'assistant', content: 'Hecho' });
});

test('a directive behind a fence that never closes is not stored with what it carries', async () => {
  const { asked, disk } = await openTraced();
  await asked[0]?.answer('Mira:\n```\n$ ls\n@@ZUV:vault_set:c2VjcmV0bw==@@');
  const stored = JSON.stringify(disk.chats.get('c1')?.messages);
  expect(stored).toContain('$ ls');
  expect(stored).not.toContain('c2VjcmV0bw');
});

const UNFINISHED: Verdict = { ok: false, styleOnly: false, issues: ['units are left'], _countPending: true };

type Opened = Awaited<ReturnType<typeof openTraced>>;

const LOSSES: Record<string, (opened: Opened) => void> = {
  'the user stops the chat': ({ runner, host }) => runner.stops.markUserStopped(host),
  'the panel is closed': ({ panel }) => Object.assign(panel, { _disposed: true }),
  'the panel gets another chat': ({ panel }) => Object.assign(panel, { convId: 'c2', history: [] }),
};

/** Every step that a reply waits for, and what brings the reply there. */
const WAITS: Record<string, { reply?: string; verdict?: Verdict }> = {
  parkTaskWait: { reply: '@@ZUV:await_user:Which colour do you want?@@' },
  preserveDirectiveIntent: {},
  run: {},
  settleDirectiveIntent: {},
  'persistCompletionDelivery of a draft': { verdict: UNFINISHED },
  persistCompletionDelivery: {},
};

test.each(Object.keys(WAITS).flatMap((wait) => Object.keys(LOSSES).map((loss) => [wait, loss] as const)))(
  'nothing follows %s when %s meanwhile',
  async (wait, loss) => {
    const [step = ''] = wait.split(' ');
    const { reply = 'Hecho @@ZUV:vault_set:eA==@@', verdict } = WAITS[wait] ?? {};
    async function lose() {
      LOSSES[loss]?.(opened);
      opened.steps.length = 0;
      return step !== 'parkTaskWait';
    }
    async function run() {
      if (step === 'run') await lose();
      return 'Hecho';
    }
    const outcome = {
      ...(verdict && { verifyCompletion: () => verdict }),
      ...(step === 'persistCompletionDelivery' && { persistCompletionDelivery: lose }),
    };
    const opened: Opened = await openTraced(outcome, [{ names: ['vault_set'], run }]);
    const { runner, asked, steps } = opened;
    for (const part of [runner.pauses, runner.checkpoints]) if (step in part) Object.assign(part, { [step]: lose });
    await asked[0]?.answer(reply);
    expect([steps, asked.length]).toEqual([[], 1]);
  },
);
