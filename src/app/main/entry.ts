import { messageOf } from '../../base/answer.ts';
import { assemble, runMain } from '../main.ts';
import { systemServices } from './services.ts';

try {
  void runMain(assemble(systemServices(__dirname)).context, process);
} catch (refusal) {
  console.error(messageOf(refusal));
  process.exit(1);
}
