import { expect, test } from 'vitest';
import { vaultSnapshot } from '../../../vault/views.ts';
import { hookReason } from './hook-reason.ts';

const item = (data: string) => ({ data, updatedAt: 0 });
const listing = vaultSnapshot(
  new Map([
    [
      'general',
      new Map([
        ['mail', item('swordfish')],
        ['server', item('user: ana\n\npass: opensesame')],
        ['door', item('o!k-so.we(go')],
      ]),
    ],
    [
      'web',
      new Map([
        ['github', item('hunter2-hunter2')],
        ['pin', item('4821')],
      ]),
    ],
  ]),
);
const PROMPT = `User: Deploy the new page, please, with the key of github.\n\n[CURRENT VAULT CONTENTS — the user's own credentials.\n${listing}\n]`;
const SECRETS = /swordf|sesame|so\.we|hunter2|4821|deploy the new/i;

test.each([
  ['company rule: no secrets in prompts\n', 'company rule: no secrets in prompts'],
  ['Found a secret: hunter2-hunter2 (line 7)', 'Found a secret: … (line 7)'],
  ['password=swordfish, pin=4821!', 'password=…, pin=…!'],
  ['The server says opensesame', 'The server says …'],
  ['Is "o!k-so.we(go" a door? We go!', 'Is "…" a door? We go!'],
  ['SWORDFISH IS NO GOOD, HUNTER2 NEITHER', '… IS NO GOOD, … NEITHER'],
  ['Found "mail: swordf" and "sesame: no" near line 7', 'Found "mail: …" and "…: no" near line 7'],
  ['Found "..ordfi.." near line 7', 'Found "..….." near line 7'],
  [`refused: ${PROMPT}`, ''],
  [JSON.stringify({ hook_event_name: 'UserPromptSubmit', prompt: PROMPT.repeat(3) }), ''],
  ['Nobody works on this: "Deploy the new page, please"', 'Nobody works on this: "…"'],
  [`${'ab '.repeat(665)}hunter2-hunter2`, expect.stringMatching(/^(?:ab )+…$/)],
  ['', ''],
])('the reason %j', (said, shown) => {
  const reason = hookReason(said, PROMPT);
  expect(reason).toEqual(shown);
  expect(reason).not.toMatch(SECRETS);
});
