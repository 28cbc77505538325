import { expect, it } from 'vitest';
import { maskCmd } from './masking.ts';

// «…» marks what must be hidden.
it.each([
  "sshpass -p '«two words»' ssh -p 22 host",
  'SSHPASS -v -p«secret» ssh host\nmkdir -p out',
  'sshpass -e ssh host\nmkdir -p out',
  'bash -lc "sshpass -p \\"«two words»\\" ssh host"',
  'MYSQL_PWD=«abc» author = «me» NAME=shown MY_API-KEY_2=«abc» a=TOKEN=«b» run',
  'TOKEN="«it\'s a \\" quote»" SECRET=\'«line\nbreak»\' next',
  "PASSWORD='' CRED='«unclosed» word",
  `SECRET='«it'\\''s mine»' TOKEN='«it'"'"'s mine»' next; PWD='«a b'\\''cut short»`,
  'tool --token «abc» -pass=«abc» --api-key "«a b»" --tokens 5 --authority me',
  'curl -H Authorization: bearer «abc.def» url',
  'echo my_password: «abc» accessKey : "«a b»"',
  'use «sk-abc123» «ghp_abcdef» «xoxb-12-345» «AKIA0123456789» task-abcdef sk-short SK-abcdef',
  ...['«sk-abc123»', '«ghp_abcdef»', '«xoxb-12-345»', '«AKIA0123456789»', 'apikey: «abc»', `«${'a'.repeat(40)}»`],
  `git show «${'a1'.repeat(20)}» ${'b'.repeat(39)}`,
])('masks %j', (marked) => {
  expect(maskCmd(marked.replace(/[«»]/g, ''))).toBe(marked.replace(/«[^»]*»/g, '••••••'));
});

it.each([
  'sshpass ',
  'token',
  'a',
  'api-',
  'api-key',
  ' ',
  '-',
  '=',
  'token=\\"',
  "pwd='a ",
  'xoxb-',
  'Authorization:',
])('gets through megabytes of %j', (piece) => {
  const flood = piece.repeat(2_000_000 / piece.length);
  for (const lead of ['pwd ', '--token', 'token="', 'sk-']) expect(maskCmd(`${lead}${flood}_`)).toBeTruthy();
});
