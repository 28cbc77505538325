// What the user's last message cites of the web server's pages, copied into the context of its turn. A message without
// a citation costs nothing: no file is looked at.
import { type Pause, pacing } from '../../../base/main/pace.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { flujos } from './flows.ts';
import { js } from './lines.ts';
import { notas } from './notes.ts';
import { type PageList, readPage } from './page-file.ts';
import { type Cited, citedIn, normaliza, ultimoUsuario } from './references.ts';
import { type CitedPage, headerOf, withdrawalOf } from './texts.ts';

/** The longest block of copies, in units. */
const MAX_TOTAL = 30_000;
const BETWEEN = '\n\n';
const END = '\n]';

/** What a turn's context became, so that the same turn can take the copies out again. */
interface TurnRecord {
  con: string;
  sin: string;
  nota: string;
}

type Messages = readonly ChatMessage[];

const paragraphs = (...texts: string[]) => texts.filter(Boolean).join(BETWEEN);

async function blockOf(page: CitedPage, list: PageList, cited: Cited, most: number, pause: Pause): Promise<string> {
  const { refs, extras, isExplicit } = cited;
  const found = refs.map((ref) => list.items?.get(normaliza(ref)));
  const mayBePhrases = list.state === 'whole' && extras.length === 0 && !isExplicit;
  if (mayBePhrases && page.unfound && found.every((item) => !item)) return page.unfound(refs);

  async function lineOf(ref: string, item: unknown, room: number): Promise<string> {
    if (item) return page.lineOf(item, room, pause);
    if (list.items) return js({ ref, existe: false, texto: `no existe ${page.none} con esa referencia` });
    return js({ ref, disponible: false, texto: `no se pudo leer el archivo de ${page.name}` });
  }

  const header = headerOf(page, list, cited);
  const lines: string[] = [];
  let rest = most - header.length - END.length - (refs.length - 1);
  for (const [at, ref] of refs.entries()) {
    const line = await lineOf(ref, found[at], rest - (refs.length - at - 1) * page.LINEA_MIN);
    lines.push(line);
    rest -= line.length;
    await pause();
  }
  return header + lines.join('\n') + END;
}

export function createCitations(context: MainContext) {
  /** What each turn's context became. A turn has a list of messages of its own, and is forgotten with it. */
  const BASES = { notas: new WeakMap<Messages, TurnRecord>(), flujos: new WeakMap<Messages, TurnRecord>() };

  const citing = (page: CitedPage) => async (ctx: string, messages: Messages, root: string | null) => {
    const records = BASES[page.name];
    if (records.get(messages)?.con === ctx) return ctx;
    records.delete(messages);
    const cited = citedIn(ultimoUsuario(messages), page.citation);
    if (!root || cited.refs.length === 0) return ctx;

    const list = await readPage(context, root, page);
    const most = MAX_TOTAL - (ctx ? BETWEEN.length : 0);
    const con = paragraphs(ctx, await blockOf(page, list, cited, most, pacing(context.services.clock)));
    records.set(messages, { con, sin: ctx, nota: withdrawalOf(page, list, cited) });
    return con;
  };

  return {
    /** Adds the cited flows to a turn's context. Comes before `conNotas`, which gets its answer. */
    conFlujos: citing(flujos),
    conNotas: citing(notas),
    /** The context with one line in place of each copy. Any other than this turn's own stays as it is. */
    sinNotas(ctx: string, messages: Messages): string {
      const withdrawn: string[] = [];
      let left = ctx;
      for (const records of [BASES.notas, BASES.flujos]) {
        const record = records.get(messages);
        if (record?.con !== left) continue;
        left = record.sin;
        withdrawn.unshift(record.nota);
      }
      return paragraphs(left, ...withdrawn);
    },
  };
}
