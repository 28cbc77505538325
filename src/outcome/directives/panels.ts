// An agent opens panels, or closes its own.
import { _dirSig, SIGN } from '../../agents/directives.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { lastIsUnanswered } from '../../conversations/unanswered.ts';
import type { Directive } from '../reply-outcome.ts';
import { isVisible } from '../tasks/kinds.ts';
import { replaceOutsideCode } from '../visible.ts';
import { noteOutcome } from './outcomes.ts';
import { type Refusal, refused } from './refusals.ts';
import type { AgentWorld } from './world.ts';

const OPENED_MAX = 8;
/** The time between two looks at whether an agent that was sent back to its reply has ended. */
const NEXT_LOOK = 1000;

/**
 * Whether the directive's sign is written as it must be. The name counts in any letter case, but by the sign quotations
 * and copies are found.
 */
const hasSign = (written: string) => written.includes(SIGN);

export const openPanels = (world: AgentWorld): Directive => ({
  names: ['open_panels'],
  run(text, turn) {
    const wanted: string[] = [];
    const rest = replaceOutsideCode(text, /@@ZUV:open_panels:(\d+)@@/gi, (written, count = '') => {
      if (!hasSign(written)) return written;
      wanted.push(count);
      return '';
    });
    const count = Math.min(
      wanted.reduce((sum, one) => sum + Number(one), 0),
      OPENED_MAX,
    );
    if (count === 0) return rest;
    world.openPanels(count);
    const told = `opened ${count} panel${count > 1 ? 's' : ''}`;
    for (const one of wanted) noteOutcome(turn, _dirSig('open_panels', one), told);
    turn.actions.push(told);
    return rest;
  },
});

/**
 * Whether words wait in the panel for their turn, a late note to the running one among them, or are still being
 * written.
 */
function isInUse(host: ChatHost): boolean {
  const { text, attachments } = host.draft();
  const { queue, _steerReq, _steerAfter } = host.panel;
  const isWaiting = Boolean(_steerReq || _steerAfter) || queue.some(({ msg }) => !host.history().includes(msg));
  return isWaiting || text.trim() !== '' || attachments.length > 0;
}

const taskIn = (host: ChatHost): ChatMessage | undefined => host.history().findLast(isVisible);

export function closePanel(world: AgentWorld): Directive {
  /**
   * Closes the panel once its agent rests. It may be sent back to its reply, and the panel closes after the last one.
   */
  function closeAtRest(host: ChatHost, task: ChatMessage | undefined): void {
    const { busy, _finalizing } = host.panel;
    if (!host.isCurrent() || taskIn(host) !== task || isInUse(host)) return;
    if (busy || _finalizing) world.clock.after(NEXT_LOOK, () => closeAtRest(host, task));
    else if (!lastIsUnanswered(host.history()) && !world.isUserStopped(host)) world.closePanel(host);
  }

  function obstacleTo(host: ChatHost): Refusal | undefined {
    if (isInUse(host)) {
      return {
        refusal: 'there are words in it that wait for their turn',
        told: 'hay algo escrito que aún no se ha contestado. Ciérralo tú si no te hace falta.',
      };
    }
    if (world.canClose(host)) return undefined;
    return {
      refusal: 'it is the last one here, or out of view',
      told: 'es el último de su espacio, o no lo tienes delante. Ciérralo tú cuando haya otro.',
    };
  }

  return {
    names: ['close_panel'],
    run(text, turn) {
      const { host, afterwards } = turn;
      const rest = replaceOutsideCode(text, /@@ZUV:close_panel@@/gi, (written) => (hasSign(written) ? '' : written));
      if (rest === text) return text;
      const obstacle = obstacleTo(host);
      const told = obstacle ? refused('close_panel', obstacle, 'this panel stays open') : 'closed this panel';
      noteOutcome(turn, _dirSig('close_panel'), told);
      turn.actions.push(told);
      if (obstacle) return rest;
      const task = taskIn(host);
      afterwards.push(() => closeAtRest(host, task));
      return rest;
    },
  };
}
