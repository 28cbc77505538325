import { join } from 'node:path';
import { applicationOf, buildTestKit } from '../test/kit.ts';
import { pointAtRoot } from '../test/profile.ts';
import { createWorld } from '../test/world.ts';
import { runInTerminal } from './process.ts';
import { setUp } from './setup.ts';

const FROM_THE_DESKTOP = [
  'DISPLAY',
  'XAUTHORITY',
  'WAYLAND_DISPLAY',
  'XDG_RUNTIME_DIR',
  'ZUV_BROWSER_ARGS',
  'ZUV_LOCAL',
];

/** The application on this desktop, in a scratch world that goes with it. Options: `--signed-in`, `--first-run`. */
export async function run(args: string[]): Promise<number> {
  const chromium = setUp('running');
  if (!chromium) return 1;
  const kit = await buildTestKit(chromium);
  try {
    const world = createWorld(kit);
    if (!args.includes('--first-run')) pointAtRoot(world);
    if (args.includes('--signed-in')) world.claude.signIn();
    console.log(`Scratch world: ${world.folder}`);
    const desktop = Object.fromEntries(FROM_THE_DESKTOP.map((name) => [name, process.env[name]]));
    return await runInTerminal(process.execPath, [join(applicationOf(kit), 'driver.cjs')], {
      ...world.env,
      ...desktop,
    });
  } finally {
    kit.remove();
  }
}
