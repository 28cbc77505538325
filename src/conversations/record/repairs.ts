import type { ChatMessage } from '../records.ts';

/**
 * Shows replies again that were rejected and hidden after they had acted. Such a reply is its task's answer: asking
 * again could repeat the actions.
 */
export function muestraBorradorConAcciones(history: readonly ChatMessage[]): number {
  const acted = history.filter(
    ({ role, _hidden, _reviewRejectedOwners, toolActions }) =>
      role === 'assistant' && _hidden && _reviewRejectedOwners && toolActions?.length,
  );
  for (const reply of acted) delete reply._hidden;
  return acted.length;
}
