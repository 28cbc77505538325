// Who follows the guide on a fresh server gets an engine that answers its web server.
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { launchEngine, turnOf } from '../../test/engine.ts';
import { startWebServer } from '../../test/relay.ts';
import { createWorld } from '../../test/world.ts';

/**
 * On a folder the execute bit means permission to pass through: 0o750 & 0o010 gives 0o010, while
 * 0o700 gives 0.
 */
const GROUP_PASSES = 0o010;

/**
 * Cuts the guide at its second-level headings and maps the language of each fenced block in the
 * chosen part to its content. Of two blocks in one language the later wins, and a title that is
 * not found gives an empty record. The path is relative, so the test has to run from the folder
 * that holds docs.
 */
function section(title: string): Record<string, string> {
  const text = readFileSync('docs/engine.md', 'utf8').split(/^## /m);
  const blocks = text.find((part) => part.startsWith(title))?.matchAll(/^```(\w+)\n(.*?)^```/gms) ?? [];
  return Object.fromEntries(Array.from(blocks, ([, kind = '', content = '']) => [kind, content]));
}

test('the guide leads from a fresh server to an answered turn', async () => {
  const world = createWorld();
  const { folder, home } = world;
  const [web, run] = [join(folder, 'web'), join(folder, 'run')];
  for (const place of [web, run]) mkdirSync(place);
  // Neither its users nor its packages are there.
  const standIn = (name: string, script: string) =>
    writeFileSync(join(folder, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  // Called as "sudo -iu somebody command", it drops the first two words and runs the command as
  // the present user.
  standIn('sudo', '[ "$1" = -iu ] && shift 2\nexec "$@"');
  for (const name of ['apt-get', 'useradd', 'usermod']) standIn(name, 'exit 0');
  const here = (text = '') =>
    text
      .replaceAll('/srv/telvano', home)
      .replaceAll('/srv/web', web)
      .replaceAll('/run/telvano', run)
      .replaceAll(' -o web', '');
  const { sh, ini } = section('On a server');
  // With -e the shell stops at the first command that fails, and execFileSync then throws, so a
  // broken step of the guide fails the test here.
  execFileSync('sh', ['-ec', here(sh)], { env: world.env, stdio: 'ignore' });
  // A key may stand on several lines, so all its values come back in order. "Environment=A=1 B=2"
  // gives "A=1 B=2", which becomes the pairs A, 1 and B, 2 below; a value with a blank or another
  // equals sign would not survive that.
  const settings = (name: string) =>
    Array.from(here(ini).matchAll(new RegExp(`^${name}=(.*)$`, 'gm')), ([, value]) => value);
  const env = Object.fromEntries(
    settings('Environment').flatMap((line = '') => line.split(' ').map((one) => one.split('='))),
  );

  // The guide's mask is octal and must be set before the launch, as child processes inherit it. It
  // holds for this whole process, hence the way back.
  const before = process.umask(Number.parseInt(settings('UMask')[0] ?? '', 8));
  onTestFinished(() => void process.umask(before));
  await launchEngine(world, env);
  const server = startWebServer(env.ZUV_ENGINE_SOCKET);
  onTestFinished(server.cut);
  await server.connect(readFileSync(join(web, 'token'), 'utf8'));
  expect(await server.call('chat:send', [turnOf('Hola', 'r1')])).toMatchObject({ value: { ok: true, text: 'Done.' } });

  // The program is another user, of the same group.
  expect(statSync(env.ZUV_ENGINE_SOCKET).mode & 0o777).toBe(0o770);
  expect(statSync(join(web, 'token')).mode & 0o777).toBe(0o600);
  const { value } = await server.call('attach:save', [{ name: 'a.txt', data: { b64: 'YQ==' } }]);
  const { path } = value as { path: string };
  expect(path.startsWith(join(home, 'Documents', 'Telvano'))).toBe(true);
  // One closed folder on the way would make the file unreachable for the group, so every folder
  // from the attachment's own up to the home is looked at.
  for (let place = dirname(path); place.startsWith(home); place = dirname(place))
    expect(statSync(place).mode & GROUP_PASSES, place).toBeTruthy();
});
