import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { createWorld } from '../../../../test/world.ts';
import { encodeProj } from '../../../workspaces/main/links/names.ts';
import { readAttachments } from './attachments.ts';

test('what a session was given is read from its transcript, whatever link led to its folder', async () => {
  const world = createWorld();
  const { services } = testContext({ world });
  const [folder, link] = [join(world.folder, 'project'), join(world.folder, 'link')];
  put(folder, { 'a.txt': '' });
  symlinkSync(folder, link);
  const attached = (type: string, text: string) => JSON.stringify({ type: 'attachment', attachment: { type, text } });
  const lines = [
    attached('session_context', 'a commit'),
    attached('prompt_snapshot', "the application's own"),
    JSON.stringify({ type: 'user', message: attached('file', 'a word of the user') }),
    attached('nested_memory', 'says "type":"prompt_snapshot"'),
  ];
  put(world.home, { [`.claude/projects/${encodeProj(folder)}/one.jsonl`]: `${lines.join('\n')}\n` });
  const read: string[] = [];
  for (const session of ['one', 'none']) await readAttachments(services, link, session, (text) => read.push(text));
  expect(read).toEqual([lines[3], lines[0]]);
});
