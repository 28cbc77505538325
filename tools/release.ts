// Each build that differs has a folder of its own: a running application goes on reading the one that it was started from.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../src/base/answer.ts';
import { MiB } from '../src/base/sizes.ts';
import { buildApplication } from './build.ts';

const OURS = /^dist(-\w+)?$/;
const KEPT = 4;
/** Longer than any build takes. */
const LEFT_BEHIND_MS = 3_600_000;

function digestOf(folder: string): string {
  const hash = createHash('sha256');
  for (const name of (readdirSync(folder, { recursive: true }) as string[]).sort()) {
    const file = join(folder, name);
    if (statSync(file).isFile())
      hash.update(`${name}\0`).update(createHash('sha256').update(readFileSync(file)).digest());
  }
  return hash.digest('hex').slice(0, 12);
}

function place(draft: string, folder: string, digest: string): void {
  // Refused when another start has made the same one: that may run by now, and is never taken away.
  attempt(() => renameSync(draft, folder));
  // A power cut may have left the name without its content.
  if (attempt(() => digestOf(folder)) !== digest) {
    rmSync(folder, { recursive: true, force: true });
    attempt(() => renameSync(draft, folder));
  }
  rmSync(draft, { recursive: true, force: true });
  const now = new Date();
  utimesSync(folder, now, now);
}

/** Throws where the system does not tell what runs: then nothing goes. */
function removeOld(parent: string): void {
  const ageOf = (folder: string) => Date.now() - statSync(folder).mtimeMs;
  const builds = readdirSync(parent)
    .filter((name) => OURS.test(name))
    .flatMap((name) => attempt(() => ({ name, age: ageOf(join(parent, name)) })) ?? [])
    .sort((a, b) => a.age - b.age);
  const old = builds.slice(KEPT).filter(({ age }) => age > LEFT_BEHIND_MS);
  if (old.length === 0) return;
  const commands = execFileSync('ps', ['-A', '-ww', '-o', 'args='], { encoding: 'utf8', maxBuffer: 64 * MiB });
  const unused = old.filter(({ name }) => !commands.includes(`${name}/`));
  for (const { name } of unused) attempt(() => rmSync(join(parent, name), { recursive: true, force: true }));
}

/** Builds the application and answers its folder in `parent`. Safe beside another start and a running application. */
export async function buildRelease(parent: string): Promise<string> {
  const draft = mkdtempSync(join(parent, 'dist-'));
  try {
    await buildApplication(draft);
    const digest = digestOf(draft);
    const folder = join(parent, `dist-${digest}`);
    place(draft, folder, digest);
    attempt(() => removeOld(parent));
    return folder;
  } catch (failure) {
    rmSync(draft, { recursive: true, force: true });
    throw failure;
  }
}
