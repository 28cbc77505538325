import { type Features, featureNotes } from './features.ts';
import { type Machine, workRules } from './work.ts';

export { siblingAgents, workspacesMap } from './agents.ts';

/**
 * What the application is, how every agent works in it, and what there is. Every character is paid for on each turn.
 */
export function applicationContext(facts: Machine & Features): string {
  return [...workRules(facts), ...featureNotes(facts)].join('\n');
}
