// The web server program of a Mac, as small as it can be: what the local platform starts, beside the built application.
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Fields } from '../src/base/json.ts';

/** It answers only who has the secret. Its page asks for what a test wants to see asked. */
const SERVER = `
const { appendFileSync, readFileSync } = require('node:fs');
const { createServer } = require('node:https');
const { env } = process;
const note = (what) => appendFileSync(env.QOR_DATA_ROOT + '/notes', JSON.stringify(what) + '\\n');
note({ started: process.pid, env, cwd: process.cwd() });
const serve = (request, response) => {
  const isTrusted = request.headers['x-qor-local'] === env.QOR_LOCAL_CAP;
  note({ url: request.url, isTrusted });
  response.writeHead(isTrusted ? 200 : 403, { 'content-type': 'text/html' });
  response.end(isTrusted ? '<title>Telvano</title><p>' + process.pid : 'nobody');
};
createServer({ key: env.QOR_TLS_KEY_PEM, cert: env.QOR_TLS_CERT_PEM }, serve)
  .on('error', (failure) => (console.error(failure.message), process.exit(3)))
  .listen(Number(env.PORT), '127.0.0.1', () => console.log('telvano-web listening on 127.0.0.1:' + env.PORT));
process.on('SIGTERM', () => (note({ ended: process.pid }), process.exit(0)));
`;

const SEED = `require('node:fs').writeFileSync(process.env.QOR_DATA_ROOT + '/.seeded', '');`;

export interface ServerScripts {
  seed?: string;
  server?: string;
  /** The application lies in a bundle. */
  isPackaged?: boolean;
}

/** Puts the program where an application that was built into `application` looks for it. */
export function installLocalServer(application: string, scripts: ServerScripts = {}) {
  const { seed = SEED, server = SERVER, isPackaged } = scripts;
  const above = dirname(application);
  const folder = join(above, isPackaged ? 'web/app' : 'web-server/app');
  const runtime = join(above, isPackaged ? 'node/node' : 'vendor/node/node');
  for (const path of [folder, dirname(runtime)]) mkdirSync(path, { recursive: true });
  writeFileSync(join(folder, 'local-seed.js'), seed);
  writeFileSync(join(folder, 'server.js'), server);
  writeFileSync(runtime, `#!/bin/sh\nexec '${process.execPath}' "$@"\n`, { mode: 0o755 });
  return { runtime, seed: join(folder, 'local-seed.js'), server: join(folder, 'server.js') };
}

/** What the servers of this profile have noted. */
export function serverNotes(profile: string): Fields[] {
  const file = join(profile, 'root/notes');
  if (!existsSync(file)) return [];
  return readFileSync(file, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line));
}
