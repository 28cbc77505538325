// ▶: cards start anew, and reach their agents one after another.
import { attempt } from '../../base/answer.ts';
import { kbCardAnywhere } from '../../board/live/general.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { t } from '../../ui/strings.ts';
import type { CardParts, Play } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import { renewGroup } from '../watch-state.ts';
import { createAttempts } from './attempts.ts';
import { createDeliverers } from './deliverers.ts';
import { beginRun, forgetRun, newExecution } from './fresh-run.ts';
import { createDeliveryQueue } from './queue.ts';
import { isNext, withdraw } from './withdraw.ts';

export function createPlay(ports: CardPorts, parts: CardParts): Play {
  const { board, chats, clock, kbRespAbiertas, live, runner, toast } = ports;
  const { state } = parts;
  const attempts = createAttempts(ports);
  const queue = createDeliveryQueue(ports, attempts, createDeliverers(ports, attempts));

  const isComing = (card: KanbanCard, hosts: readonly ChatHost[]) => hosts.some((host) => isNext(host, card, board));

  /** Undoes a stop by the user, but never sets a second turn on what is worked on. */
  const isFree = (card: KanbanCard, hosts: readonly ChatHost[]) =>
    card.paradaPorTi || !(parts.owners.kbCardWorking(card) || isComing(card, hosts));

  return {
    kbRunCards(cards, { unpark = false } = {}) {
      const ids = new Set(cards.map(({ id }) => id));
      const known = [...ids].flatMap((id) => kbCardAnywhere(live.KB, id) ?? []);
      const wanted = known.filter(({ id }) => unpark || attempt(() => board.kbAparcadaId(id)) === false);
      const hosts = chats.all();
      const played = parts.owners.inOnePass(() => wanted.filter((card) => isFree(card, hosts)));
      if (played.length < wanted.length) toast(t('kbAlreadyWorking'));
      else if (played.length === 0) toast(t('kbNoCards'));
      if (played.length === 0) return;

      for (const card of played) {
        // Its former task would be done beside the new one.
        for (const host of hosts) attempt(() => withdraw(host, card, ports));
        beginRun(live.KB, card, clock.now());
        forgetRun(state, card, ports);
        kbRespAbiertas.delete(card.id);
      }
      // One that was stopped just as its chat took it up goes on there, in the run that its task names.
      const fresh = played.filter((card) => !isComing(card, hosts));
      for (const card of fresh) card.executionId = newExecution();
      if (played.some(parts.owners.kbIsZuvRouted)) renewGroup(state, ports.storage);
      board.save();
      board.repaint();
      runner.newcomers.beginCards(played.map(({ id }) => id));
      queue.add(fresh);
    },

    start: queue.start,
    isDelivering: queue.isDelivering,
    deliver(card) {
      if (!queue.isDelivering(card)) queue.add([card], { isUnseen: true });
    },
  };
}
