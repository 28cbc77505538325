// What the engine and its web server have in the profile.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { Services } from '../../../base/main/services.ts';
import { PRIVATE_FOLDER } from '../../../base/main/write.ts';

/** A Mac allows a socket's path 103 bytes. */
const PATH_MAX = 103;
const PATH_IN_PROFILE_MAX = 100;

export function placesIn(profile: string) {
  const [run, root] = [join(profile, 'run'), join(profile, 'root')];
  return {
    run,
    root,
    token: join(run, 'relay.token'),
    tokenHash: join(run, 'relay.token.sha256'),
    port: join(profile, 'local-port'),
    seeded: join(root, '.seeded'),
    log: join(profile, 'local-server.log'),
  };
}

export type Places = ReturnType<typeof placesIn>;

function makePrivate(fs: Services['fs'], folder: string): void {
  fs.mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER });
  attempt(() => fs.chmodSync(folder, PRIVATE_FOLDER));
}

export function prepareFolders({ fs }: Services, profile: string): void {
  const { run, root } = placesIn(profile);
  for (const folder of [profile, run, root, join(root, 'secrets')]) makePrivate(fs, folder);
}

/** Where the engine listens: in the profile, or in a folder with a shorter path that nobody else can open. */
export function socketPathFor({ fs, folders }: Services, profile: string): string {
  const usual = join(profile, 'run', 'e.sock');
  if (Buffer.byteLength(usual) <= PATH_IN_PROFILE_MAX) return usual;
  const folder = join(folders.temp, `qor-${sha256Hex(profile).slice(0, 12)}`);
  attempt(() => fs.mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER }));
  const status = fs.lstatSync(folder);
  if (!status.isDirectory() || status.uid !== process.getuid?.()) throw new Error(`unsafe socket folder ${folder}`);
  fs.chmodSync(folder, PRIVATE_FOLDER);
  const path = join(folder, 'e.sock');
  if (Buffer.byteLength(path) > PATH_MAX) throw new Error('no short private folder for the engine socket');
  return path;
}
