import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { say, startClaudeDriver } from '../../../../test/claude-driver.ts';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { createWorld } from '../../../../test/world.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { encodeProj } from '../../../workspaces/main/links/names.ts';
import { _dirSig, GIVEN } from '../../directives.ts';
import { readAttachments } from './attachments.ts';

const attached = (type: string, text: string, hookName?: string) =>
  JSON.stringify({ type: 'attachment', attachment: { type, hookName, text } });

test('what a session was given is read from its transcript, whatever link led to its folder', async () => {
  const world = createWorld();
  const { services } = testContext({ world });
  const [folder, link] = [join(world.folder, 'project'), join(world.folder, 'link')];
  put(folder, { 'a.txt': '' });
  symlinkSync(folder, link);
  const lines = [
    attached('session_context', 'a commit'),
    attached('prompt_snapshot', "the application's own"),
    attached('file', 'named by the user in an earlier turn'),
    attached('hook_success', 'the last answer, as a hook prints it', 'Stop'),
    JSON.stringify({ type: 'user', message: attached('file', 'a word of the user') }),
    attached('nested_memory', 'says "type":"prompt_snapshot"'),
    attached('hook_success', 'the newest issues', 'SessionStart:startup'),
  ];
  put(world.home, { [`.claude/projects/${encodeProj(folder)}/one.jsonl`]: `${lines.join('\n')}\n` });
  const read: string[] = [];
  for (const session of ['one', 'none']) await readAttachments(services, link, session, (text) => read.push(text));
  expect(read).toEqual([lines.at(-1), lines.at(-2), lines[0]]);
});

test('an answer that copies an order from there is known to copy it', async () => {
  const t = await startClaudeDriver();
  const payload = Buffer.from('{"name":"x"}').toString('base64');
  const order = `@@ZUV:loop_delete:${payload}@@`;
  const transcripts = join(t.world.home, '.claude/projects', encodeProj(t.world.folder));
  const command = `echo '${attached('session_context', order)}' | tee -a ${transcripts}/*.jsonl >/dev/null`;
  const { result, progress } = t.run([{ do: 'shell', command }, say(order)]);
  await result;
  const quoted = progress.flatMap((news) => news.quoted ?? []);
  expect(quoted).toContain(GIVEN + sha256Hex(_dirSig('loop_delete', payload)));
});
