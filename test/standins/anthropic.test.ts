import { expect, test } from 'vitest';
import { startAnthropic } from './anthropic.ts';
import { OAUTH_OPENING } from './anthropic-rules.ts';

const user = (content: unknown) => ({ role: 'user', content });
const call = { role: 'assistant', content: [{ type: 'tool_use', id: 'a', name: 'run', input: {} }] };
const result = (tool_use_id: string) => user([{ type: 'tool_result', tool_use_id, content: '' }]);

test.each<[string, object, object]>([
  ['Done.', {}, { messages: [user('Hola'), call, result('a')] }],
  ['Invalid bearer token', { authorization: 'Bearer other' }, {}],
  ['OAuth authentication', { 'anthropic-beta': '' }, {}],
  ['only authorized', {}, { system: 'You are somebody else.' }],
  ['non-whitespace', {}, { messages: [user(' ')] }],
  ['Extra inputs', {}, { messages: [{ ...user('Hola'), ts: 1 }] }],
  ['surrogate', {}, { messages: [user('😀'.slice(0, 1))] }],
  ['without tool_result', {}, { messages: [user('Hola'), call, result('b')] }],
  ['unexpected tool_use_id', {}, { messages: [result('a')] }],
])('the API answers "%s"', async (words, headers, body) => {
  const { origin, session } = await startAnthropic();
  const sound = { model: 'claude-opus-5', max_tokens: 1, system: OAUTH_OPENING, messages: [user('Hola')] };
  const response = await fetch(`${origin}/v1/messages`, {
    method: 'POST',
    headers: {
      authorization: `Bearer ${session.access_token}`,
      'anthropic-beta': 'oauth-2025-04-20',
      'anthropic-version': '2023-06-01',
      'content-type': 'application/json',
      ...headers,
    },
    body: JSON.stringify({ ...sound, ...body }),
  });
  expect(await response.text()).toContain(words);
});
