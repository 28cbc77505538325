// A message into the manager's chat.
import { APP_NAME } from '../../base/product.ts';
import { isUnconfirmed, toldAs, UNCONFIRMED } from '../line-text.ts';
import { isTooMany, relaysOf } from '../relays.ts';
import type { Directive } from '../reply-outcome.ts';
import { encodedDirective } from './directive.ts';
import { refused, restsThere } from './refusals.ts';
import { leaveInQueue, messageOf } from './waiting.ts';
import type { AgentWorld } from './world.ts';

/** Tells that nobody knows whether a message arrived. */
const NOT_VERIFIED =
  `${UNCONFIRMED} the recipient checkpoint could not be verified. This task remains pending; inspect delivery before ` +
  'retrying.';

const PERHAPS_LOST = `Puede que ${APP_NAME} no haya recibido el mensaje. Míralo en su chat antes de pedirlo otra vez.`;

const STOPPED = refused(
  'inject',
  { refusal: 'the user has stopped its chat', told: 'su chat está parado, y solo sigue cuando tú escribes en él.' },
  `no message reached ${APP_NAME}`,
);

export function inject(world: AgentWorld): Directive {
  const directive = encodedDirective({
    name: 'inject',
    read: (text) => text.trim(),
    carryOut(text, { host }) {
      const manager = world.manager();
      if (!manager || !text) return undefined;
      if (world.isUserStopped(manager)) return STOPPED;
      const { busy, _finalizing } = manager.panel;
      const relays = relaysOf(host) + 1;
      const message = messageOf(`inject:${crypto.randomUUID()}`, text, world.clock, relays);
      if (!leaveInQueue(manager, message)) return toldAs(NOT_VERIFIED, PERHAPS_LOST);
      void world.panelDrainOne(manager);
      if (isTooMany(relays)) return restsThere(`queued a message for ${APP_NAME}`, APP_NAME);
      return busy || _finalizing
        ? `queued a message for ${APP_NAME} (recipient busy)`
        : `delivered a message into the ${APP_NAME} chat`;
    },
  });
  return {
    ...directive,
    async run(text, turn) {
      // Without a manager nothing is uncertain: nobody takes the directive, and it is told as not done.
      if (!world.manager()) return text;
      const before = turn.actions.length;
      const rest = await directive.run(text, turn);
      const warnings = turn.actions.slice(before).flatMap((action) => (isUnconfirmed(action) ? NOT_VERIFIED : []));
      return [rest.trim(), ...warnings].filter(Boolean).join('\n\n');
    },
  };
}
