import { spawn } from 'node:child_process';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import type { Services } from '../../../base/main/services.ts';
import { processTable } from './process-table.ts';

test('on macOS ids, groups and marks come from `ps`, which prints the environment behind the command', async () => {
  const printed = `    1     1 /sbin/launchd
  812   812 /opt/bin/claude -p ZUV_RUN=4f0a HOME=/Users/ana
99813   812 node server.js HOME=/Users/ana ZUV_RUN=4f0a
  900   900 grep MY_ZUV_RUN=4f0a
`;
  const ps = () => spawn('printf', ['%s', printed]);
  const { services } = testContext({ services: { platform: 'darwin', spawn: ps as unknown as Services['spawn'] } });
  expect(await processTable(services)).toEqual([
    { pid: 1, group: 1, started: '', mark: '' },
    { pid: 812, group: 812, started: '', mark: '4f0a' },
    { pid: 99813, group: 812, started: '', mark: '4f0a' },
    { pid: 900, group: 900, started: '', mark: '' },
  ]);
});
