import { createRequire } from 'node:module';
import { messageOf } from '../../base/answer.ts';
import type * as Features from '../main.ts';
import { open, startBrowserEarly } from './opening.ts';
import { systemServices } from './services.ts';

async function start(): Promise<void> {
  const opening = open(systemServices(__dirname));
  await startBrowserEarly(opening);
  const { assemble, runMain }: typeof Features = createRequire(__filename)('./features.cjs');
  void runMain(assemble(opening), process);
}

start().catch((refusal) => {
  console.error(messageOf(refusal));
  process.exit(1);
});
