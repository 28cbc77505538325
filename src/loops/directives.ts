// The directives on loops. A reply reaches only those in the scope of its chat.
import type { ModelId } from '../accounts/records.ts';
import { withoutMentions } from '../agents/mentions.ts';
import { type Fields, textOf } from '../base/json.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import { encodedDirective, fieldsOf, saidIn, wordsOf } from '../outcome/directives/directive.ts';
import { type Refusal, refused } from '../outcome/directives/refusals.ts';
import { toldAs } from '../outcome/line-text.ts';
import type { Directive } from '../outcome/reply-outcome.ts';
import { isTooLong } from './agent/lost.ts';
import { soundSettings } from './live/sound.ts';
import type { LoopList } from './parts.ts';
import type { Loop, LoopSettings } from './records.ts';
import { isInScope, loopCalled, type Scope } from './targets.ts';
import { intervalOf } from './times.ts';

export interface DirectivesWorld {
  readonly list: LoopList;
  /** The loops that the chat reaches, or those of the workspace that it names. */
  scopeOf(host: ChatHost, workspace?: string): Scope | Refusal;
}

const REST: Refusal = {
  refusal: 'first its user has to allow what came with its folder, or to press "Run now" on it himself',
  told: 'llegó con su carpeta. Permite lo que vino con ella, o pulsa “Run now” en el bucle.',
};

const NO_WORKSPACE: Refusal = {
  refusal: 'its workspace no longer exists',
  told: 'su espacio ya no existe. Crea otro bucle en el espacio donde lo quieras.',
};

const NOT_WHOLE: Refusal = {
  refusal: 'no loop was created, because "name" and "task" must both be given',
  told: 'le falta el nombre o la tarea. Dime qué debe hacer.',
};

const OTHERS_WAIT: Refusal = {
  refusal:
    'the loops that came with this folder wait for its user, and a new one would run before he has decided. Tell him to ' +
    'allow them or to switch them off in the list of loops, and write this again then',
  told: 'hay bucles que llegaron con esta carpeta y esperan tu permiso. Permítelos o apágalos, y pídemelo otra vez.',
};

/** What would be replaced or deleted has to go into a chat. */
const TOO_LONG: Refusal = {
  refusal: 'that loop holds more text than can be kept for its user, so only he can change it, in the list of loops',
  told: 'guarda más texto del que podría devolverte. Hazlo tú en la lista de bucles.',
};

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

const isRefused = (scope: Scope | Refusal): scope is Refusal => typeof scope === 'object' && scope !== null;

/** Why a directive was not carried out. Names and tasks in it may be a stranger's. */
const notDone = (directive: string, refusal: Refusal) => withoutMentions(refused(directive, refusal));

export function createLoopDirectives(world: DirectivesWorld): Directive[] {
  const rests = (loop: Loop) => loop.enabled && world.list.mustWait(loop);

  /** Why a loop that is on does not run. */
  function restOf(loop: Loop): Refusal | undefined {
    if (loop.enabled && !world.list.hasWorkspace(loop)) return NO_WORKSPACE;
    return rests(loop) ? REST : undefined;
  }

  /** The scope that is meant. A chat that resumes at the start may name one before the loops are there. */
  async function scopeFor({ workspace }: Fields, host: ChatHost): Promise<Scope | Refusal> {
    await world.list.load();
    return world.scopeOf(host, saidIn(workspace));
  }

  async function named(payload: Fields, host: ChatHost): Promise<{ loop: Loop; name: string } | Refusal> {
    const scope = await scopeFor(payload, host);
    if (isRefused(scope)) return scope;
    const loops = world.list.LOOPS.filter((loop) => isInScope(loop, scope));
    return loopCalled(loops, payload);
  }

  return [
    encodedDirective({
      name: 'loop_create',
      read: fieldsOf,
      async carryOut(payload, turn) {
        const name = saidIn(payload.name);
        const task = saidIn(payload.task);
        if (!name || !task) return notDone('loop_create', NOT_WHOLE);
        const scope = await scopeFor(payload, turn.host);
        if (!turn.owns()) return;
        if (isRefused(scope)) return notDone('loop_create', scope);
        const folder = scope ?? '';
        if (world.list.LOOPS.some((loop) => isInScope(loop, folder) && rests(loop))) {
          return notDone('loop_create', OTHERS_WAIT);
        }
        const loop = world.list.createLoop({ ...soundSettings(payload), name, task, folder });
        // One that was off when it was deleted comes back like that.
        if (payload.enabled === false) world.list.switchLoop(loop, false, false);
        return `created loop “${name}”`;
      },
    }),
    encodedDirective({
      name: 'loop_update',
      read: fieldsOf,
      async carryOut(payload, turn) {
        const found = await named(payload, turn.host);
        if (!turn.owns()) return;
        if ('refusal' in found) return notDone('loop_update', found);
        const { loop, name } = found;
        const edit = editOf(payload);
        if (Object.keys(edit).length > 0 && isTooLong(loop)) return notDone('loop_update', TOO_LONG);
        const { enabled } = payload;
        if (typeof enabled === 'boolean') world.list.switchLoop(loop, enabled, false);
        if (world.list.editLoop(loop, edit) === 'waits') return `queued an edit for loop “${name}” (a pass is running)`;
        const [done, rest] = [`updated loop “${name}”`, restOf(loop)];
        return rest
          ? toldAs(`${done}. It does not run: ${rest.refusal}`, `El bucle “${name}” no arranca: ${rest.told}`)
          : done;
      },
    }),
    encodedDirective({
      name: 'loop_delete',
      read: fieldsOf,
      async carryOut(payload, turn) {
        const found = await named(payload, turn.host);
        if (!turn.owns()) return;
        if ('refusal' in found) return notDone('loop_delete', found);
        if (isTooLong(found.loop)) return notDone('loop_delete', TOO_LONG);
        world.list.deleteLoops([found.loop]);
        return `deleted loop “${found.name}”`;
      },
    }),
  ];
}
