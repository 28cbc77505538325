// The directives on loops. A reply reaches only those in the scope of its chat.
import type { ModelId } from '../accounts/records.ts';
import { type Fields, textOf } from '../base/json.ts';
import { withoutTrailingSlashes } from '../base/paths.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import { encodedDirective, fieldsOf, saidIn, wordsOf } from '../outcome/directives/directive.ts';
import type { Directive } from '../outcome/reply-outcome.ts';
import type { LoopList } from './parts.ts';
import type { Loop, LoopSettings } from './records.ts';
import { intervalOf } from './times.ts';

export interface DirectivesWorld {
  readonly list: LoopList;
  /** The scope of the chat's loops: the folder of a workspace, or null for the global ones. */
  scopeOf(host: ChatHost): string | null;
}

function editOf(payload: Fields): Partial<LoopSettings> {
  const edit: Partial<LoopSettings> = {};
  for (const field of ['task', 'gate', 'stopWhen'] as const) {
    const text = payload[field];
    if (typeof text === 'string') edit[field] = text;
  }
  if (payload.intervalMin) edit.intervalMin = intervalOf(wordsOf(payload.intervalMin));
  const name = saidIn(payload.newName);
  if (name) edit.name = name;
  const model = textOf(payload.model);
  if (model) edit.model = model as ModelId;
  return edit;
}

const isSameScope = (one: string | null, other: string | null) =>
  withoutTrailingSlashes(one ?? '') === withoutTrailingSlashes(other ?? '');

export function createLoopDirectives(world: DirectivesWorld): Directive[] {
  /**
   * The loops of this name in the chat's scope. A chat that resumes at the start may name one before the loops are
   * there.
   */
  async function named(name: string, host: ChatHost): Promise<Loop[]> {
    await world.list.load();
    const scope = world.scopeOf(host);
    const wanted = name.toLowerCase();
    return world.list.LOOPS.filter((loop) => loop.name.toLowerCase() === wanted && isSameScope(loop.folder, scope));
  }

  const nothingNamed = (directive: string, name: string) =>
    `⚠ ${directive}: there is no loop “${name}” in this chat's scope`;

  return [
    encodedDirective({
      name: 'loop_create',
      read: fieldsOf,
      carryOut(payload, { host }) {
        const name = saidIn(payload.name);
        const task = saidIn(payload.task);
        if (!name || !task) return '⚠ loop_create: no loop was created, because "name" and "task" must both be given';
        const { gate, stopWhen, intervalMin } = payload;
        world.list.createLoop({
          name,
          task,
          gate: textOf(gate),
          stopWhen: textOf(stopWhen),
          intervalMin: intervalMin as number,
          folder: world.scopeOf(host),
        });
        return `created loop “${name}”`;
      },
    }),
    encodedDirective({
      name: 'loop_update',
      read: fieldsOf,
      async carryOut(payload, turn) {
        const name = wordsOf(payload.name);
        const [loop] = await named(name, turn.host);
        if (!turn.owns()) return;
        if (!loop) return nothingNamed('loop_update', name);
        const { enabled } = payload;
        if (typeof enabled === 'boolean') world.list.switchLoop(loop, enabled, false);
        return world.list.editLoop(loop, editOf(payload)) === 'waits'
          ? `queued an edit for loop “${name}” (a pass is running)`
          : `updated loop “${name}”`;
      },
    }),
    encodedDirective({
      name: 'loop_delete',
      read: fieldsOf,
      async carryOut(payload, turn) {
        const name = wordsOf(payload.name);
        const loops = await named(name, turn.host);
        if (!turn.owns()) return;
        if (loops.length === 0) return nothingNamed('loop_delete', name);
        world.list.deleteLoops(loops);
        return `deleted loop “${name}”`;
      },
    }),
  ];
}
