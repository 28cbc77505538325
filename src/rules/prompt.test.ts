// What an agent's program reads of the user's rules, over the whole road of a turn.
import { expect, onTestFinished, test } from 'vitest';
import { HOUSES, MODELS, openTurns } from '../../test/agent-work.ts';
import { openChat } from '../../test/chat.ts';
import { createWorld } from '../../test/world.ts';
import { ruleBook } from './page/index.ts';

test.each(HOUSES)('the rules are the last that %s reads, without their marks, and in their language', async (house) => {
  const world = createWorld();
  world.codex.signIn();
  const { channels, agents } = await openTurns(world);
  onTestFinished(agents.processes.killAllRuns);
  const rules = ['Answer in English', 'Run codex-review before you finish'];
  const chat = openChat(channels, { model: MODELS[house], ctx: 'EL CONTEXTO', ctxTail: ruleBook.tail(rules) });
  expect(await chat.say('Hola')).toMatchObject({ ok: true });

  const [{ stdin = '' } = {}] = world[house].runs('turn');
  expect(stdin).toMatch(/OUTPUT LANGUAGE — NON-NEGOTIABLE: write your whole reply in English/);
  expect(stdin).toMatch(
    /EL CONTEXTO\n\n\[ANSWER RULE .*\n1\. Answer in English\n2\. Run codex-review.*must not commit\.$/s,
  );
  expect(stdin).not.toContain('[[NN_');
});
