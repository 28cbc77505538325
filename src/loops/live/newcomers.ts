// A workspace's folder may be a project that somebody downloaded, and its loops run commands and agents. Those that come
// along with a workspace that is new to this installation wait until the user was asked. Their file tells nothing of it:
// on another computer they may be at work.
import { attemptAsync } from '../../base/answer.ts';
import { parseJsonList } from '../../base/json.ts';
import { readStored, writeStored } from '../../base/storage.ts';
import { workspacesOn } from '../../workspaces/folder-moves.ts';
import type { Workspace } from '../../workspaces/records.ts';
import type { LoopParts } from '../parts.ts';
import type { LoopPorts } from '../ports.ts';
import type { Loop } from '../records.ts';

/** In page storage: the ids of the workspaces that are known here. */
const KNOWN = 'loopWorkspaces';

const WHAT_THEY_DO = 'Los bucles ejecutan comandos y agentes en este equipo.';

const questionAbout = ({ name }: Workspace, { length }: Loop[]) => {
  const brought =
    length === 1
      ? `un bucle activo. ${WHAT_THEY_DO} ¿Lo permites? Si no, queda apagado en la lista.`
      : `${length} bucles activos. ${WHAT_THEY_DO} ¿Los permites? Si no, quedan apagados en la lista.`;
  return { text: `El espacio de trabajo “${name}” trae ${brought}`, yes: 'Permitir' };
};

/**
 * Whether loops that come with this folder may run without a question. Told by the workspace, whose id stays when its
 * folder is renamed, moved or found again. Nothing is `known` at the first start: what the data root holds then, the user
 * has chosen with it.
 */
export const isFamiliar = (folder: string | null, workspaces: Workspace[], known?: ReadonlySet<unknown>): boolean =>
  !folder || !known || workspacesOn(workspaces, folder).some(({ id }) => known.has(id));

export function createNewcomers(LOOPS: Loop[], ports: LoopPorts, parts: LoopParts) {
  const { api, ask, repaint, storage, workspaces } = ports;
  const stored = parseJsonList(readStored(storage, KNOWN));
  let known = stored && new Set(stored);
  /** By id: a loop that was deleted may come back. */
  const unasked = new Set<string>();
  /** Workspaces. Until their file holds a no, the next start would find the loops on, so they are not known before. */
  const refused = new Set<string>();
  let isAsking = false;

  function know(met: Workspace[]): void {
    const ids = met.flatMap(({ id, folder }) => (folder ? id : []));
    if (known && ids.every((id) => known?.has(id))) return;
    known = new Set([...(known ?? []), ...ids]);
    writeStored(storage, KNOWN, JSON.stringify([...known]));
  }

  const mustWait = ({ id, folder }: Loop) => unasked.has(id) && !isFamiliar(folder, workspaces(), known);

  const waitingIn = (workspace: Workspace) =>
    LOOPS.filter((loop) => loop.enabled && mustWait(loop) && workspacesOn([workspace], loop.folder ?? '').length > 0);

  const isThere = ({ folder }: Workspace) => attemptAsync(async () => folder && (await api.pathExists(folder)));

  async function refuse(workspace: Workspace): Promise<void> {
    refused.add(workspace.id);
    for (const loop of waitingIn(workspace)) parts.list.switchLoop(loop, false);
    if ((await parts.list.saveLoops()).ok && (await isThere(workspace))) know([workspace]);
  }

  async function askAboutNext(): Promise<void> {
    const workspace = workspaces().find((one) => waitingIn(one).length > 0);
    if (!workspace || isAsking) return;
    isAsking = true;
    const mayRun = await attemptAsync(() => ask(questionAbout(workspace, waitingIn(workspace))));
    isAsking = false;
    if (mayRun === undefined) return;
    if (mayRun) know([workspace]);
    else void refuse(workspace);
    repaint();
    await askAboutNext();
  }

  return {
    mustWait,
    /** Somebody here has decided about this one. */
    release: ({ id }: Loop) => void unasked.delete(id),
    /** Before a workspace can join. Without any, their list is not loaded yet. */
    begin(): void {
      if (!known && workspaces().length > 0) know(workspaces());
    },
    arrive(loops: readonly Loop[]): void {
      for (const { id, folder } of loops) if (!isFamiliar(folder, workspaces(), known)) unasked.add(id);
    },
    /** All files were read. A workspace that brought nothing to ask about is known from now on, unless it is away. */
    async meet(): Promise<void> {
      void askAboutNext();
      for (const workspace of [...workspaces()]) {
        if (!known || known.has(workspace.id) || !(await isThere(workspace))) continue;
        if (!refused.has(workspace.id) && waitingIn(workspace).length === 0) know([workspace]);
      }
    },
    /** Once more, if a question could not be put. Does nothing most of the time. */
    ask: () => void askAboutNext(),
  };
}

export type Newcomers = ReturnType<typeof createNewcomers>;
