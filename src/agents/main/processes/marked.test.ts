/*
 * Feeds `startedByAgents` a printed process table in place of the system's, and checks which ids
 * come back, runs before strays.
 */
import { spawn } from 'node:child_process';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import type { Services } from '../../../base/main/services.ts';
import { startedByAgents } from './marked.ts';

test('agents’ processes are their runs, and what has left these unless somebody may be working in it', async () => {
  // 600 is a child of this very process, so its group is a run and stays whole. Among the strays,
  // the terminal of 201 also rules out 200 and 202, while 602 falls alone, its parent being no
  // stray. The mark of 400 is not hexadecimal.
  const printed = `  100     1   100 ??       node server.js ZUV_RUN=4f0a
  101   100   100 ??       esbuild --service ZUV_RUN=4f0a
  200     1   200 ??       tmux new -d ZUV_RUN=4f0a
  201   200   201 ttys001  zsh ZUV_RUN=4f0a
  202   200   202 ??       sleep 600 ZUV_RUN=4f0a
  300     1   300 ttys002  vim thesis.tex
  400     1   400 ??       npm install ZUV_RUN=npm_4f0a
  500     1   500 ??       telvano ZUV_RUN=77
  600 ${process.pid}   600 ??       claude -p ZUV_RUN=5b
  601   600   600 ??       /Applications/Chromium.app/Contents/MacOS/Chromium ZUV_RUN=5b
  602   600   602 ttys003  vim notes.md ZUV_RUN=5b
`;
  const ps = () => spawn('printf', ['%s', printed]);
  const { services } = testContext({ services: { platform: 'darwin', spawn: ps as unknown as Services['spawn'] } });
  services.env.ZUV_RUN = '77';
  expect([...(await startedByAgents(services))]).toEqual([600, 601, 100, 101]);
});
