import { expect, test } from 'vitest';
import { openRunner } from '../../../test/runner.ts';
import { ACCIONES_INCOMPLETAS } from '../../accounts/failures/external-kill.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import type { LongPlan, ProgressReport } from '../../plans/records.ts';
import type { ReplyTurn } from '../reply-outcome.ts';

const REPORT = '@@ZUV:progreso:40/40|Reglas|al final@@';
const DONE: ProgressReport = { hechos: 40, total: 40 };
const actions = (count: number) => Array.from({ length: count }, (_, at) => `Editing ${at}.ts`);

interface Reply {
  text?: string;
  answer?: Partial<ReplyTurn['answer']>;
  report?: ProgressReport | null;
  plan?: Partial<LongPlan>;
}

test.each<[string, Reply, Partial<LongPlan>, hasMoved: boolean]>([
  ['that reaches the total leaves the plan open', { answer: { actions: actions(40) } }, { hechos: 40 }, true],
  ['counts no more than was done', { answer: { actions: [...actions(3), ACCIONES_INCOMPLETAS] } }, { hechos: 3 }, true],
  [
    'of a reply that tells a failure counts nothing',
    { text: `@@ZUV:summary:x@@ ⚠ No pude ${REPORT}`, answer: { actions: actions(40) } },
    { hechos: 0, sinAvance: 1 },
    true,
  ],
  ['nor of one that failed', { answer: { actions: actions(40), error: 'Caído' } }, { hechos: 0, sinAvance: 1 }, true],
  ['that is for another task moves nothing', { report: null }, { hechos: 0, sinAvance: 0 }, false],
  ['opens no plan', { plan: { abierto: false } }, { hechos: 0, abierto: false }, false],
  ['that is quoted is none', { text: `\`\`\`\n${REPORT}\n\`\`\`` }, { hechos: 0, sinAvance: 0 }, false],
])('a report %s', (_name, { text = REPORT, answer, report = DONE, plan }, expected, hasMoved) => {
  const { runner, chat } = openRunner({ outcome: {} });
  const { host } = chat([{ role: 'user', content: 'Implementa 40 reglas' }]);
  host.setPlan({ ...PLAN_LARGO.nuevo({ titulo: 'Reglas', total: 40 }), ...plan });
  const turn = { host, answer: { text, ...answer } } as ReplyTurn;
  const result = runner.outcome.aplicaProgreso(text, turn, report);
  expect(result.hasMoved).toBe(hasMoved);
  expect(result.text).toBe(text.includes('`') ? text : text.replace(REPORT, ''));
  expect(host.plan()).toMatchObject({ abierto: true, ...expected });
});
