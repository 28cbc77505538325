import { expect, test } from 'vitest';
import { directive, openAgents } from '../../../test/agent-world.ts';
import { openStored, RAN, type Scripted } from '../../../test/runner.ts';

const AGENTS = 20;
const MESSAGES = 1000;

interface Sent {
  message: string;
  from: number;
  to: number;
  reqId: string | undefined;
}

test('each of a thousand messages among twenty agents arrives once and in its order, or its sender hears why not', {
  timeout: 120_000,
}, async () => {
  const { add, asked, clock, runner, write } = openAgents();
  const chats = Array.from({ length: AGENTS }, () => add());
  const sent: Sent[] = [];
  const [stopped, closed, opening] = [4, 5, 6];
  const panelOf = (agent: number) => chats[agent - 1]?.panel ?? {};
  const events: Record<number, () => unknown> = {
    100: () => chats[stopped - 1] && runner.stops.markUserStopped(chats[stopped - 1]?.host as never),
    200: () => Object.assign(panelOf(closed), { _disposed: true }),
    300: () => Object.assign(panelOf(opening), { _cargandoConv: 'agente 6' }),
    305: () => clock.after(500, () => Object.assign(panelOf(opening), { _cargandoConv: null })),
  };

  for (const chat of chats) await write(chat, 'Reparte');
  for (let at = 0; at < asked.length; at++) {
    events[at]?.();
    const { request, answer } = asked[at] ?? {};
    const from = chats.findIndex(({ panel }) => panel.convId === request?.convId) + 1;
    // Among the names is one that no agent has.
    const targets = [7, 13].map((step) => ((from + sent.length * step) % (AGENTS + 1)) + 1);
    const orders = targets.slice(0, MESSAGES - sent.length).map((to) => {
      const message = `De ${from}, nº ${sent.length}`;
      sent.push({ message, from, to, reqId: request?.reqId });
      return directive('send_to_agent', { target: `agente ${to}`, message });
    });
    await answer?.(`Hecho${orders.join('')}`);
    if (at === asked.length - 1) await clock.advance(1000);
  }

  const arrived = chats.map(({ panel }) => [...panel.history, ...panel.queue.map(({ msg }) => msg)]);
  const timesArrived = ({ message, to }: Sent) =>
    arrived[to - 1]?.filter(({ content }) => content === message).length ?? 0;
  const isTold = ({ from, to, reqId }: Sent) =>
    arrived[from - 1]?.some(
      ({ _directiveIntent: reply, appActions }) =>
        reply?.requestId === reqId &&
        appActions?.some((told) => told.startsWith('⚠') && told.split(', only')[0]?.includes(`“agente ${to}”`)),
    );
  // What an agent says after its user has stopped or closed it is not applied.
  const applied = sent.filter(({ from }) => from !== stopped && from !== closed);
  const lost = applied.filter((one) => timesArrived(one) === 0);
  expect([sent.length, applied.filter((one) => timesArrived(one) > 1)]).toEqual([MESSAGES, []]);
  expect([lost.length > 50, lost.filter((one) => !isTold(one))]).toEqual([true, []]);
  expect(applied.filter((one) => timesArrived(one) === 1 && isTold(one))).toEqual([]);

  const numbers = arrived.flatMap((messages) =>
    chats.map((_, at) =>
      messages.flatMap(({ content }) => (content.startsWith(`De ${at + 1},`) ? Number(content.split('nº ')[1]) : [])),
    ),
  );
  expect(numbers.filter((ofPair) => ofPair.some((number, at) => number < (ofPair[at - 1] ?? 0)))).toEqual([]);
});

test('when the page ends between two messages of a reply, neither arrives twice, and the sender hears of it', async () => {
  const first = openAgents({
    sendInjectedMessage: (to, text) =>
      text === 'uno' ? first.runner.queue.sendInjectedMessage(to, text) : new Promise(() => {}),
  });
  const [sender, receiver] = [first.add(), first.add()];
  await first.write(receiver, 'Barre');
  await first.write(sender, 'Avísale');
  const text = `Avisado.${['uno', 'dos'].map((message) => directive('send_to_agent', { target: 2, message })).join('')}`;
  await first.asked[1]?.answer(text);

  const api = { turnAnswer: async () => ({ ...RAN, text }) } as unknown as Scripted['api'];
  const next = openAgents({}, { storage: first.storage, api });
  const reopen = ({ panel: { convId }, disk }: typeof sender) =>
    openStored({ ...next, chat: next.add }, convId, disk.chats.get(convId ?? ''));
  const [again, other] = [reopen(sender), reopen(receiver)];
  const reqId = sender.panel.reqId ?? '';
  next.runner.runs.takeUp(again.host, { reqId, convId: 'agente 1', state: 'ended', startedAt: 1, actions: [] });
  await next.clock.advance(1000);
  expect(other.panel.queue.map(({ msg }) => msg.content)).toEqual(['uno']);
  expect(next.asked[0]?.request.messages?.at(-1)?.content).toContain('A prior app directive has an unknown outcome');
});
