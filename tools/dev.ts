import { homedir } from 'node:os';
import { join } from 'node:path';
import { applicationOf } from '../test/kit.ts';
import { pointAtRoot } from '../test/profile.ts';
import { installDictation, SPOKEN_SAMPLE } from '../test/standins/dictation.ts';
import { createWorld } from '../test/world.ts';
import { runApplication } from './process.ts';
import { openTestKit } from './scratch.ts';
import { setUp } from './setup.ts';

const FROM_THE_DESKTOP = ['DISPLAY', 'WAYLAND_DISPLAY', 'XDG_RUNTIME_DIR', 'ZUV_BROWSER_ARGS', 'ZUV_LOCAL'];

/** The application on this desktop, in a scratch world that goes with it. Options: `--signed-in`, `--first-run`. */
export async function run(args: string[]): Promise<number> {
  const chromium = setUp('running');
  if (!chromium) return 1;
  const kit = await openTestKit(chromium);
  const world = createWorld(kit);
  installDictation(applicationOf(kit), SPOKEN_SAMPLE);
  if (!args.includes('--first-run')) pointAtRoot(world);
  if (args.includes('--signed-in')) world.claude.signIn();
  console.log(`Scratch world: ${world.folder}`);
  const desktop = Object.fromEntries(FROM_THE_DESKTOP.map((name) => [name, process.env[name]]));
  // Without this variable the display's key is looked for in the scratch home.
  const XAUTHORITY = process.env.XAUTHORITY ?? join(homedir(), '.Xauthority');
  return runApplication(join(applicationOf(kit), 'driver.cjs'), { ...world.env, ...desktop, XAUTHORITY });
}
