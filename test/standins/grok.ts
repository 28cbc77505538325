// Grok's vendor on loopback, and the scripted program that it hands out.
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { World } from '../world.ts';

export const DEVICE_CODE = 'AB12-CD34';

const VERSION = '1.2.3';
const EMAIL = 'ada@example.com';
const SIGN_IN = JSON.stringify({
  'https://auth.x.ai::id': { auth_mode: 'oidc', key: 'the-key-of-grok', email: EMAIL },
});

const event = (fields: object) => `echo '${JSON.stringify(fields)}'`;

/** It signs in once the code was confirmed. A turn tells of an edit, waits while it is held, and says "Hecho.". */
const programIn = (folder: string) => `#!/bin/sh
cd '${folder}' || exit 1
case "$1" in
--version) echo 'grok ${VERSION} (0123456789ab) [stable]' ;;
login)
  echo 'https://accounts.x.ai/oauth2/device?user_code=${DEVICE_CODE}'
  echo 'Confirm this code in your browser: ${DEVICE_CODE}'
  until [ -e confirmed ]; do sleep 0.05; done
  umask 077; echo '${SIGN_IN}' > "$HOME/.grok/auth.json" ;;
models) printf 'Default model: grok-4.5\\n* grok-4.5\\n' ;;
--prompt-file)
  cat /dev/fd/3 > "prompt-$$"
  env > "env-$$"
  echo $$ >> turns
  ${event({ type: 'tool_call', toolName: 'edit' })}
  while [ -e held ]; do sleep 0.05; done
  ${event({ type: 'text', data: 'Hecho.' })}
  ${event({ type: 'end' })} ;;
*) exit 1 ;;
esac
`;

/** The world's next starts find the vendor through `XAI_WEB`. */
export async function startGrokVendor({ folder: worldFolder, env }: World) {
  const folder = join(worldFolder, 'grok');
  const read = (name: string) => (existsSync(join(folder, name)) ? readFileSync(join(folder, name), 'utf8') : '');
  const mark = (name: string) => writeFileSync(join(folder, name), '');
  mkdirSync(folder);
  const server = createServer(({ url = '' }, response) => {
    if (url === '/cli/stable') response.end(VERSION);
    else if (url.startsWith(`/cli/grok-${VERSION}-`) && !url.endsWith('.sha256')) response.end(programIn(folder));
    else response.writeHead(404).end();
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => void server.close().closeAllConnections());
  env.XAI_WEB = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    confirm: () => mark('confirmed'),
    /** Keeps turns at work from now on. */
    hold: () => mark('held'),
    release: () => rmSync(join(folder, 'held')),
    /** The turns so far, oldest first. */
    turns: () =>
      (read('turns').match(/\d+/g) ?? []).map((pid) => ({
        pid: Number(pid),
        prompt: read(`prompt-${pid}`),
        env: read(`env-${pid}`),
      })),
  };
}
