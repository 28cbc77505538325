import { buildApplication } from './build.ts';
import { runApplication } from './process.ts';
import { setUp } from './setup.ts';

export async function run(): Promise<number> {
  if (!setUp('running')) return 1;
  await buildApplication('dist');
  return runApplication('dist/main.cjs', process.env);
}
