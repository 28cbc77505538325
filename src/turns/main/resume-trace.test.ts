import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { traceResume } from './resume-trace.ts';

function traced() {
  const context = testContext();
  return { context, env: context.services.env, file: join(context.services.folders.temp, 'zuv-resume-debug.log') };
}

test('writes private lines, and only when asked to', () => {
  const { context, env, file } = traced();
  traceResume(context, { ev: 'unasked' });
  expect(fs.existsSync(file)).toBe(false);

  env.ZUV_DEBUG_RESUME = '1';
  traceResume(context, { ev: 'guard', convId: 'chat' });
  traceResume(context, { ev: 'seed-arm' });
  expect(fs.readFileSync(file, 'utf8')).toBe('{"ev":"guard","convId":"chat"}\n{"ev":"seed-arm"}\n');
  expect(fs.statSync(file).mode & 0o777).toBe(0o600);
});

test('follows no link', () => {
  const { context, env, file } = traced();
  const victim = join(context.world.home, '.profile');
  fs.writeFileSync(victim, 'mine');
  fs.symlinkSync(victim, file);
  env.ZUV_DEBUG_RESUME = '1';
  traceResume(context, { ev: 'guard' });
  expect(fs.readFileSync(victim, 'utf8')).toBe('mine');
});
