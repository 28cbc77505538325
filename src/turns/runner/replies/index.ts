// What becomes of an answer that is no failure.
import { STOPPED_BY_USER } from '../../../chat/endings.ts';
import { withoutCopies } from '../../../outcome/copies.ts';
import { askedAgain } from '../../../outcome/pauses/asked-back.ts';
import { request } from '../../../outcome/user-waits.ts';
import type { Parts, Replies } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { createCut } from './cut.ts';
import { createDelivery } from './delivery.ts';
import { createJudging } from './judging.ts';
import { createReading } from './reading.ts';
import { createRepair } from './repair.ts';
import { saidBy, withQuestions } from './reply-text.ts';

export function createReplies(ports: RunnerPorts, parts: Parts): Replies {
  const { pauses, stops } = parts;
  const endCut = createCut(ports, parts);
  const { read, keepCredentials } = createReading(ports, parts);
  const judge = createJudging(parts);
  const repair = createRepair(ports, parts);
  const deliver = createDelivery(ports, parts);

  return {
    async handle(turn, ended) {
      const { text, refused } = withoutCopies(saidBy(ended.text), turn.host, ended.quoted);
      const answer = { ...ended, text, ...(refused.length > 0 && { notDone: [...(ended.notDone ?? []), ...refused] }) };
      if (answer.aborted) return endCut(turn, answer);
      // The answer was on its way already. Its agent never hears of the stop, so what it did is noted like that of any
      // other.
      if (stops.isUserStopped(turn.host)) {
        return endCut(turn, { ...answer, aborted: true, abortReason: STOPPED_BY_USER });
      }
      if (!turn.owns()) return 'over';
      turn.host.panel._sentBack = null;
      answer.text = askedAgain(answer.text, turn.host);
      if (request(answer.text).length > 0) {
        const kept = await keepCredentials(turn, answer);
        if (!kept) return 'over';
        const asking = { ...kept, text: withQuestions(kept.text, true) };
        if ((await pauses.parkTaskWait(turn, asking)) || !turn.owns()) return 'over';
        if (asking._parkedWait) return 'closing';
      }
      const reply = await read(turn, { ...answer, text: withQuestions(answer.text) });
      if (!reply) return 'over';
      const judged = judge(reply);
      if (repair.isDue(judged)) return repair.sendBack(judged);
      return deliver(judged);
    },
  };
}
