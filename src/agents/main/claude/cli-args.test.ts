import { expect, it } from 'vitest';
import { type ClaudeCall, construyeArgs } from './cli-args.ts';

const STREAM = '--output-format stream-json --verbose --dangerously-skip-permissions';
const OPUS = `-p --model claude-opus-5 --settings {} ${STREAM} --effort high`;
const HOUSE = `-p --model k3 --settings {"k3":1} --setting-sources user ${STREAM}`;
const DENIED = '--disallowedTools ListAgents,SendMessage';
const NOTHING_LATER = `${DENIED},Monitor,ScheduleWakeup,CronCreate`;
const compat = { id: 'k3', settings: '{"k3":1}', effort: true };

it.each<[Partial<ClaudeCall>, string]>([
  [{ appendSysFile: '/rules' }, `${OPUS} --append-system-prompt-file /rules ${NOTHING_LATER}`],
  [{ followed: true }, `${OPUS} ${DENIED}`],
  [{ noTools: 'read' }, `${OPUS} --tools Read,Grep,Glob ${DENIED},mcp__mac`],
  [{ noTools: 'read', noMcp: true }, `${OPUS} --tools Read,Grep,Glob ${DENIED},mcp__mac,mcp__*`],
  [
    { noTools: true, appendSysFile: '/rules', resume: 'abc' },
    `${OPUS} --append-system-prompt-file /rules --tools '' ${DENIED},mcp__mac --resume abc`,
  ],
  [{ model: 'system' }, `-p --settings {} ${STREAM} --effort high ${NOTHING_LATER}`],
  [{ model: 'kimi:k3', compat }, `${HOUSE} --effort low ${NOTHING_LATER}`],
  [{ model: 'qwen:k3', compat: { ...compat, effort: false }, followed: true }, `${HOUSE} ${DENIED}`],
])('builds the arguments of %j', (call, expected) => {
  const args = construyeArgs(
    { esfuerzoDe: (house) => (house === 'compat' ? 'low' : 'high') },
    { model: 'claude-opus-5', settings: '{}', ...call },
  );
  expect(args.map((arg) => arg || "''").join(' ')).toBe(expected);
});
