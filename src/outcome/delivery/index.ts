// What a reply delivers is on disk before anything counts as done.
import type { OutcomeParts, OutcomePorts } from '../ports.ts';
import type { Deliveries } from '../reply-outcome.ts';

export function createDeliveries(_ports: OutcomePorts, _parts: OutcomeParts): Deliveries {
  return {
    commitCounts() {},
    verifyCompletion(completion, verdict) {
      completion._deliveryEligible = verdict.ok;
      return verdict;
    },
    completedTaskOutput: (text) => text,
    hayEntregaGuardada: () => false,
    entregaYaContiene: () => false,
    guardaEntregaEnTarjeta: () => '',
    pushPendingDelivery() {},
    async persistCompletionDelivery({ _deliveryEligible, users }) {
      // The save that stores the reply takes this along.
      const done = _deliveryEligible ? users.filter((task) => !task._taskWaitingUser) : [];
      for (const task of done) task._taskPending = false;
      return true;
    },
  };
}
