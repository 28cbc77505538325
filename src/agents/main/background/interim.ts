// An answer that only says that the work goes on. It is delivered, but closes nothing.
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { changeOutsideCode } from '../../../base/fences.ts';
import { isRecord } from '../../../base/json.ts';
import type { MainContext } from '../../../bridge/main/context.ts';

/** A function of the local web server: whether a reply says of itself that its work is still running. */
export type SaysInterim = (text: string) => boolean;

const MOST_REMEMBERED = 500;
/** Finds the directives that close a task. Two may share the "@@" between them. */
const CLOSING = /@@ZUV:(?:kanban_done(?::\s*\[?[A-Za-z0-9]+\]?)?|summary:[\s\S]*?)(?:(?=@@ZUV:)|@@)/g;
const MAY_CLOSE = /@@ZUV:(?:kanban_done|summary:)/;
const NOT_FOUND =
  'U8: no se encontró native/mac3/tarea-larga (la comprobación de trabajo de fondo declarado queda apagada)';
const PLACES = ['../web-server/app/native/mac3/tarea-larga', 'web/app/native/mac3/tarea-larga'];

/** The text without what would complete a card or give its summary. In a block of code that is no directive. */
export const sinCierre = (text = ''): string => changeOutsideCode(text, (stretch) => stretch.replace(CLOSING, ''));

export interface InterimAnswers {
  /** The function of the local web server; undefined where that is not. */
  largo(): SaysInterim | undefined;
  marcaInterino(reqId: string | undefined): void;
  /** The answer to a request, marked when it is no conclusion. Never loses one. */
  cierre<T>(answer: T, reqId: string | undefined): T;
}

export function createInterimAnswers({ services: { folders } }: Pick<MainContext, 'services'>): InterimAnswers {
  /** The requests whose answer is no conclusion, in the order in which they came. */
  const interim = new Set<string>();
  let detector: { says?: SaysInterim } | undefined;

  function load(): { says?: SaysInterim } {
    const require = createRequire(join(folders.application, 'main.js'));
    for (const place of PLACES) {
      const found = attempt(() => require(join(folders.application, place)) as { interino?: SaysInterim });
      // Its failure must not cost the answer that is being judged.
      if (found?.interino) return { says: (text) => Boolean(attempt(() => found.interino?.(text))) };
    }
    console.error(NOT_FOUND);
    return {};
  }

  function largo(): SaysInterim | undefined {
    detector ??= load();
    return detector.says;
  }

  const asInterim = <T extends object>(answer: T & { text?: unknown }): T => ({
    ...answer,
    ...(typeof answer.text === 'string' && { text: sinCierre(answer.text) }),
    interino: true,
  });

  function judged<T>(answer: T, reqId: string): T {
    const isMarked = interim.delete(reqId);
    if (!isRecord(answer)) return answer;
    if (isMarked) return asInterim(answer);
    const { text, interino } = answer;
    if (typeof text !== 'string' || interino === true || !MAY_CLOSE.test(text)) return answer;
    return largo()?.(text) ? asInterim(answer) : answer;
  }

  return {
    largo,
    marcaInterino(reqId) {
      if (!reqId) return;
      interim.add(reqId);
      const [oldest] = interim;
      if (interim.size > MOST_REMEMBERED && oldest !== undefined) interim.delete(oldest);
    },
    cierre: (answer, reqId) => attempt(() => judged(answer, reqId ?? '')) ?? answer,
  };
}
