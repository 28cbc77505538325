// The site of Node.js releases on loopback. Its one release is tiny, and its npm installs the world's own stand-ins.
import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { sha256Hex } from '../../src/base/main/hash.ts';
import type { World } from '../world.ts';

function put(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text, { mode: 0o755 });
}

/**
 * Makes a world a computer without agent programs, when its start gets the `env` that comes back. At first every
 * download breaks off; after `hold()` it stays under way until `serve()` or `drop()`.
 */
export async function startReleaseSite({ folder, profile, claude, codex }: World) {
  const name = 'node-v22.14.0-linux-x64';
  const packages = join(folder, 'packages');
  const manifest = JSON.stringify({ version: '999.0.0', bin: { claude: 'cli.js' } });
  put(join(packages, 'lib/node_modules/@anthropic-ai/claude-code/package.json'), manifest);
  mkdirSync(join(packages, 'bin'));
  for (const { path } of [claude, codex]) copyFileSync(path, join(packages, 'bin', basename(path)));

  const program = 'the program of this release';
  put(join(folder, name, 'bin/node'), program);
  put(join(folder, name, 'bin/npm'), `#!/bin/sh\nexec cp -R '${packages}/.' '${profile}/runtime/'\n`);
  const archive = execFileSync('tar', ['-cz', '-C', folder, name]);

  const tools = join(folder, 'tools');
  mkdirSync(tools);
  for (const tool of ['cp', 'gzip']) symlinkSync(join('/bin', tool), join(tools, tool));

  let downloads = 0;
  let isCut = true;
  let waiting: ServerResponse | undefined;
  const server = createServer(({ url = '' }, response) => {
    if (url.endsWith('.txt')) return response.end(`${sha256Hex(archive)}  ${name}.tar.gz\n`);
    downloads++;
    waiting = response.writeHead(200, { 'Content-Length': archive.length });
    return waiting.write(archive.subarray(0, 100), () => isCut && response.destroy());
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => void server.close().closeAllConnections());
  return {
    env: {
      PATH: tools,
      RELEASES: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      NODE_DIGEST: sha256Hex(program),
    },
    downloads: () => downloads,
    hold() {
      isCut = false;
    },
    drop: () => waiting?.destroy(),
    serve: () => waiting?.end(archive.subarray(100)),
  };
}
