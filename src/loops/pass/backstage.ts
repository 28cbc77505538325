// What the user may read of a pass before it runs.
import { attempt, attemptAsync, messageOf } from '../../base/answer.ts';
import { APP_NAME } from '../../base/product.ts';
import { withoutSentinels } from '../../turns/language.ts';
import { canonicalProductText } from '../../ui/product-text.ts';
import type { LoopPasses } from '../parts.ts';
import type { LoopPorts } from '../ports.ts';
import type { Loop } from '../records.ts';
import { fmtSched, schedText } from '../times.ts';
import { loopTypeOf } from '../types.ts';
import { chatLines, loopRules, REJECTED, reviewRequest, teamOf, workRequest } from './texts.ts';

const WORK = '<la respuesta de la pasada, hasta 12.000 caracteres>';
const OTHER_AGENT = '[CONTEXTO DE OTRO AGENTE]';

export function createBackstage({
  chats,
  models,
  ...ports
}: LoopPorts): Pick<LoopPasses, 'loopBackstage' | 'loopBackstageFull'> {
  const modelText = ({ model }: Loop) =>
    model ? models.displayName(model) : `el de la app (${models.displayName(models.appModel())})`;

  function teamText({ agentPlan }: Loop): string {
    if (!agentPlan) return '(se decide en la primera pasada)';
    const { workers, reviewers, why } = agentPlan;
    const team = `${workers} agente(s) de trabajo · ${reviewers} revisor(es) independiente(s)`;
    return why ? `${team} — ${why}` : team;
  }

  function summary(loop: Loop): string {
    const { task, stopWhen, skills, ctxConv, mode } = loop;
    const { name, desc } = loopTypeOf(loop.type);
    return [
      `MODELO: ${modelText(loop)}`,
      `TIPO: ${name} — ${desc}`,
      `TIEMPO: ${fmtSched(loop)}`,
      `SKILLS: ${skills.join(', ') || '(ninguna fijada; el bucle puede activarlas por prompt)'}`,
      `CONTEXTO: ${ctxConv ? (chats.titleOf(ctxConv) ?? ctxConv) : 'sin contexto'}`,
      `EQUIPO: ${teamText(loop)}`,
      '\n— OBJETIVO (lo que se manda cada pasada) —',
      task || '(vacío)',
      '\n— CRITERIO DE PARADA —',
      stopWhen || '(sin criterio)',
      `\n— REGLAS AÑADIDAS POR ${APP_NAME} —`,
      'Trabajo interno en INGLÉS (más rápido y barato); el resumen final, en tu idioma.',
      mode === 'inf' ? 'Bucle INFINITO: no se detiene mientras esté activado.' : `Se ejecuta ${schedText(loop)}.`,
      'Los revisores corren en SOLO LECTURA: comprueban, nunca tocan el trabajo.',
    ].join('\n');
  }

  async function otherAgent({ ctxConv }: Loop): Promise<string> {
    const heading = '### CONTEXTO DE OTRO AGENTE';
    if (!ctxConv) return `${heading}: ninguno`;
    const lines = await attemptAsync(async () => chatLines(await chats.messages(ctxConv)));
    if (lines === undefined) return `${heading}\n\n${OTHER_AGENT} (no se pudo leer)`;
    return lines ? `${heading}\n\n${OTHER_AGENT}\n${lines}` : `${heading}: ninguno`;
  }

  async function wordByWord(loop: Loop): Promise<string> {
    const { gate } = loop;
    const { workers, reviewers } = teamOf(loop);
    const messages = [
      `### MODELO: ${modelText(loop)} · TIEMPO: ${fmtSched(loop)} · EQUIPO: ${workers}W/${reviewers}R`,
      gate ? `### DISPARADOR (comando de vigilancia, 0 tokens)\n${gate}` : '### DISPARADOR: ninguno (corre por tiempo)',
      `### 1) MENSAJE DE TRABAJO (lo que se envía cada pasada)\n${workRequest({ ...loop, task: loop.task || '(vacío)' })}`,
      `### 2) MENSAJE A CADA REVISOR INDEPENDIENTE (solo lectura)\n${reviewRequest(loop, 'N', WORK)}`,
      `### 3) MENSAJE DE ARREGLO (sólo si algún revisor dice MAL)\n${REJECTED}.`,
    ];
    const context = [
      `### CONTEXTO AÑADIDO (reglas del bucle)${loopRules(loop)}`,
      await otherAgent(loop),
      `### SKILLS DISPONIBLES (contexto que ${APP_NAME} añade — íntegro)\n${(await ports.context()) || '(ninguna)'}`,
      `### INNEGOCIABLES / REGLAS FINALES (íntegro)\n${withoutSentinels(ports.rulesTail()) || '(ninguna)'}`,
    ];
    return [...messages, canonicalProductText(context.join('\n\n'))].join('\n\n');
  }

  return {
    loopBackstage: (loop) => attempt(() => summary(loop)) ?? '(no disponible)',
    loopBackstageFull: (loop) => wordByWord(loop).catch((failure) => `(no se pudo componer: ${messageOf(failure)})`),
  };
}
