import { INTERRUPTED, UNKNOWN_CAUSE } from '../../../chat/endings.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { terminalTurnMessage } from '../../../outcome/terminal.ts';
import { visible } from '../../../outcome/visible.ts';
import type { Parts, Replies } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createReplies({ clock }: RunnerPorts, _parts: Parts): Replies {
  return {
    async finalize({ host }, answer) {
      const { text, aborted, abortReason, actions } = answer;
      const stop = `${INTERRUPTED}se detuvo antes de terminar (${abortReason ?? UNKNOWN_CAUSE}).`;
      const reply: ChatMessage = aborted
        ? terminalTurnMessage(host.history(), answer, stop, clock.now())
        : { role: 'assistant', content: visible(text), toolActions: actions, ts: clock.now() };
      host.history().push(reply);
      void host.save();
      host.draw(reply);
      return 'closing';
    },
  };
}
