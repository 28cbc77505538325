// What a pass leaves behind.
import { attemptAsync } from '../../base/answer.ts';
import type { LoopParts } from '../parts.ts';
import type { LoopPorts } from '../ports.ts';

const UNSAVED = 'No se pudo guardar el resultado del bucle';
const UNCONFIRMED = 'El intento del bucle sigue sin confirmar';

interface Execution {
  webExecutionId?: string;
}

export interface Outcome {
  confirmLater<Answer extends Execution>(answer: Answer): Answer;
  /** Confirms whatever has answered, so that no later start of the server asks what came of it. */
  confirm(): Promise<void>;
  /**
   * Saves what came of the pass. Web mode: rejects when it may not count as done. Elsewhere nobody waits for the disk.
   */
  saveLoopOutcome(): Promise<void>;
}

export function openOutcome({ api }: LoopPorts, { list }: LoopParts): Outcome {
  const executions: string[] = [];

  async function confirm(): Promise<void> {
    for (const id of [...executions]) {
      const confirmed = await attemptAsync(() => api.webExecutionComplete(id));
      if (!confirmed?.ok) throw new Error(UNCONFIRMED);
      executions.shift();
    }
  }

  return {
    confirm,
    confirmLater(answer) {
      if (answer.webExecutionId) executions.push(answer.webExecutionId);
      return answer;
    },

    async saveLoopOutcome() {
      const saving = attemptAsync(() => list.saveLoops());
      if (!api.webMode) return;
      if (!(await saving)?.ok) throw new Error(UNSAVED);
      await confirm();
    },
  };
}
