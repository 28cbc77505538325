// A workspace's folder may be a project that somebody downloaded, and a data root one that was copied. Until the user has
// let them in, nothing that they brought along starts by itself. One question is for all that are new at its moment, and
// another for what has reached those that brought nothing.
import { attempt, attemptAsync } from '../../base/answer.ts';
import type { Cancel } from '../../base/clock.ts';
import { parseJsonList } from '../../base/json.ts';
import { APP_NAME } from '../../base/product.ts';
import { readStored, writeStored } from '../../base/storage.ts';
import type { Brought } from '../channels.ts';
import { workspacesOn } from '../folder-moves.ts';
import { listed } from '../list.ts';
import { waits } from '../waits.ts';
import { bringingOf, questionAbout, questionAboutCopy, questionAboutNews } from './question.ts';
import type { Companions, NewcomerPorts, Newcomers, Undecided } from './records.ts';

/** The key of an earlier version's list: the workspaces whose loops nobody had to be asked about any more. */
const KNOWN_BEFORE = 'loopWorkspaces';

/** What stands for the data root among the ids of workspaces. */
const ROOT = '';
const ROOT_NAME = 'Carpeta raíz de datos';

const ASKED_LATER = `Te lo preguntaré al volver a abrir ${APP_NAME}. Hasta entonces no se usa nada de ello.`;
const ROOT_FIRST = `Funcionará cuando permitas también la carpeta raíz de datos: te lo preguntaré al volver a abrir ${APP_NAME}.`;
const NOT_KEPT = `⚠ No he podido guardar tu respuesta: te lo preguntaré otra vez al volver a abrir ${APP_NAME}.`;

/** What is asked about, in this order. `news` has reached folders in use, which brought nothing when they came. */
const KINDS = ['stranger', 'copied', 'news'] as const;

interface Visitor {
  id: string;
  brought: Brought;
  /** What else came with it, in plain words. Undefined while some kind cannot tell yet. */
  others?: string[];
  kind: (typeof KINDS)[number];
}

const runsSomething = ({ commands, servers }: Brought) => commands.length + servers.length > 0;

const bringsNothing = ({ brought, others }: Visitor) =>
  [others, ...Object.values(brought)].every((things) => things?.length === 0);

export function createNewcomers(ports: NewcomerPorts): Newcomers {
  const kinds: Companions[] = [];
  /** The ids of those that were decided about. A decision stays with its workspace, wherever that moves. */
  const decided = new Set<string>();
  /** The ids of those among them that may bring whatever they like: the user has said yes. */
  const trusted = new Set<string>();
  /** The ids of those where companions have found something that waits. Other folders in use are not searched. */
  const reached = new Set<string>();
  /** The ids of workspaces that stay as they are after a no. What the user begins there himself is his own. */
  const refused = new Set<string>();
  /** The ids of those that the user has answered with no or later: until the next start, he is not asked again. */
  const answered = new Set<string>();
  let undecided: string[] = [];
  /** Whether every kind could tell what came with them, at the last look. */
  let isAllTold = true;
  /** Whether the user has yet to let the data root in, and whatever lies there with it. */
  let isRootNew = false;
  let told = '';
  let looks = 0;
  let isAsking = false;
  let cancelLook: Cancel | undefined;

  const isDecided = (id: string) => decided.has(id) || (id === ROOT && ports.isRootKnown());
  const isTrusted = (id: string) => trusted.has(id) || (id === ROOT && ports.isRootKnown());

  function idsOn(folder: string | null | undefined): string[] {
    const here = folder ? workspacesOn(ports.workspaces(), folder) : [];
    return here.length > 0 ? here.map(({ id }) => id) : [ROOT];
  }

  const theseOf = (ids: readonly string[]): Undecided => ({
    workspaces: ports.workspaces().filter(({ id }) => ids.includes(id)),
    root: ids.includes(ROOT),
  });

  function describe(id: string): string[] | undefined {
    const told = kinds.map((kind) => kind.describe(theseOf([id])));
    return told.includes(undefined) ? undefined : told.flatMap((lines) => lines ?? []);
  }

  function letIn(ids: readonly string[]): void {
    const known = ids.filter((id) => !isDecided(id));
    for (const id of known) decided.add(id);
    welcome(known);
  }

  function welcome(ids: readonly string[], wasAsked = false): void {
    if (ids.length > 0) for (const kind of kinds) attempt(() => kind.welcome?.(theseOf(ids), wasAsked));
  }

  const decide = (ids: string[], may: boolean | null) => attemptAsync(() => ports.api.wsDecide(ids, may));

  /** Links the folders of these workspaces again: skills may leave them now, and agents' memory may lie there. */
  function linkAnew(ids: string[]): void {
    const folders = theseOf(ids).workspaces.map(({ folder }) => folder);
    if (folders.length > 0) void attemptAsync(() => ports.api.linkProjects(folders));
  }

  async function allow(kind: Visitor['kind'], ids: string[]): Promise<void> {
    const deciding = decide(ids, true);
    linkAnew(ids);
    // A data root in use has gone on long ago.
    const news = ids.filter((id) => id !== ROOT || !isDecided(id));
    for (const id of ids) decided.add(id);
    // Of a copy he was told what was unfinished, and not what else may have reached its folders.
    if (kind !== 'copied') for (const id of ids) trusted.add(id);
    welcome(news, true);
    if (!(await deciding)?.ok) ports.toast(NOT_KEPT);
    else if (isRootNew && !ids.includes(ROOT)) ports.toast(ROOT_FIRST);
  }

  /**
   * Notes the user's no. Until the disk holds it, they stay undecided: the next start would find everything as it came.
   */
  async function refuse(ids: string[]): Promise<void> {
    const refusals = await Promise.all(kinds.map((kind) => attemptAsync(() => kind.refuse(theseOf(ids)))));
    if (!refusals.every(Boolean)) return void ports.clock.after(waits.newcomersAway, () => void refuse(ids));
    // Nobody can make the data root anew to change his mind, so the next start asks about what it still brings.
    if (ids.includes(ROOT)) decided.add(ROOT);
    const workspaces = ids.filter((id) => id !== ROOT);
    for (const id of workspaces) refused.add(id);
    if (workspaces.length > 0 && !(await decide(workspaces, false))?.ok) ports.toast(NOT_KEPT);
  }

  async function ask(kind: Visitor['kind'], visitors: Visitor[]): Promise<void> {
    const ids = visitors.map(({ id }) => id);
    const nameOf = (id: string) => listed(ports.workspaces(), id)?.name ?? ROOT_NAME;
    const about = visitors.map(({ id, brought, others = [] }) =>
      bringingOf(nameOf(id), brought, others, visitors.length),
    );
    const withSettings = visitors.some(({ brought }) => runsSomething(brought));
    const withRoot = ids.includes(ROOT);
    const hasWork = visitors.some(({ id, others }) => id === ROOT && others?.length);
    const questions = {
      stranger: () => questionAbout(about, withRoot, hasWork),
      copied: () => questionAboutCopy(about),
      news: () => questionAboutNews(about, withRoot, withSettings),
    };
    const question = questions[kind]();
    isAsking = true;
    const answer = await attemptAsync(() => ports.ask(question));
    isAsking = false;
    if (!answer) return lookIn(waits.newcomers);
    if (answer === 'yes') return allow(kind, ids);
    for (const id of ids) answered.add(id);
    if (answer === 'no') return refuse(ids);
    ports.toast(ASKED_LATER);
  }

  function lookIn(ms: number): void {
    cancelLook?.();
    cancelLook = ports.clock.after(ms, () => {
      const canAsk = !isAsking && ports.canAsk();
      // Those that brought nothing wait for no question: what is begun there meanwhile would be taken for a stranger's.
      if ((canAsk || !isAllTold) && undecided.every(describe)) void look(canAsk);
      else lookIn(waits.newcomers);
    });
  }

  /**
   * Asks the main process who is new, lets in what brings nothing, and asks the user about the others. `mayAsk`:
   * nothing has joined for a moment, so whatever came together is asked about together.
   */
  async function look(mayAsk = false): Promise<void> {
    cancelLook?.();
    const own = ++looks;
    const met = ports.workspaces().map(({ id, folder }) => ({ id, folder }));
    const knownBefore = parseJsonList(readStored(ports.storage, KNOWN_BEFORE));
    const newcomers = await attemptAsync(() => ports.api.wsMeet(met, knownBefore));
    if (own !== looks) return;
    if (!newcomers) return lookIn(waits.newcomersAway);
    writeStored(ports.storage, KNOWN_BEFORE, null);
    // One without a folder has yet to get it, and that may be a stranger's.
    const placed = [ROOT, ...met.flatMap(({ id, folder }) => (folder ? id : []))];
    for (const id of placed) if (!newcomers.some((newcomer) => newcomer.id === id)) trusted.add(id);
    const clean = newcomers.flatMap(({ id, isClean }) => (isClean ? id : []));
    letIn(placed.filter((id) => trusted.has(id) || clean.includes(id)));

    for (const { id, isRefused } of newcomers) if (isRefused) refused.add(id);
    const open = newcomers.filter(({ id }) => ![trusted, refused, answered].some((ids) => ids.has(id)));
    const visitors = open.flatMap(({ id, brought, isClean, isCopied }): Visitor[] => {
      if (!brought) return [];
      const isSearched = !isClean || reached.has(id) || runsSomething(brought);
      const others = isSearched ? describe(id) : [];
      return [{ id, brought, others, kind: isClean ? 'news' : isCopied ? 'copied' : 'stranger' }];
    });
    const harmless = visitors.filter((one) => bringsNothing(one) && one.kind !== 'news').map(({ id }) => id);
    if (harmless.length > 0) void decide(harmless, null);
    linkAnew(harmless);
    letIn(harmless);
    isRootNew = newcomers.some(({ id, isCopied }) => id === ROOT && !isCopied && ![...clean, ...harmless].includes(id));

    const others = visitors.filter((visitor) => !bringsNothing(visitor));
    undecided = others.map(({ id }) => id);
    isAllTold = others.every((visitor) => visitor.others);
    if (others.length > 0 && !(mayAsk && !isAsking && isAllTold)) return lookIn(waits.newcomers);
    if (open.length > visitors.length) lookIn(waits.newcomersAway);
    const kind = KINDS.find((kind) => others.some((visitor) => visitor.kind === kind));
    const first = others.filter((visitor) => visitor.kind === kind);
    if (first.length < others.length) lookIn(waits.newcomers);
    if (kind) await ask(kind, first);
  }

  return {
    add: (companions) => void kinds.push(companions),
    meet() {
      const workspaces = ports.workspaces();
      const text = JSON.stringify(workspaces.map(({ id, folder }) => [id, folder]));
      if (workspaces.length === 0 || text === told) return;
      told = text;
      void look();
    },
    lookAgain(folders = []) {
      for (const id of folders.flatMap(idsOn)) reached.add(id);
      // The first look belongs to `meet`: without the list, everybody would be new at the next.
      if (told) lookIn(waits.newcomers);
    },
    isKnown: (folder) => idsOn(folder).some(isDecided),
    isTrusted: (folder) => idsOn(folder).some(isTrusted),
  };
}
