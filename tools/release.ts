// Each build that differs has a folder of its own: a running application goes on reading the one that it was started from.
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../src/base/answer.ts';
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
  // A power cut may have left the name without its content.
  if (attempt(() => digestOf(folder)) !== digest) {
    rmSync(folder, { recursive: true, force: true });
    // Another start may have made the same one meanwhile.
    attempt(() => renameSync(draft, folder));
  }
  rmSync(draft, { recursive: true, force: true });
  const now = new Date();
  utimesSync(folder, now, now);
}

function removeOld(parent: string): void {
  const ageOf = (folder: string) => Date.now() - statSync(folder).mtimeMs;
  const builds = readdirSync(parent)
    .filter((name) => OURS.test(name))
    .flatMap((name) => attempt(() => ({ folder: join(parent, name), age: ageOf(join(parent, name)) })) ?? [])
    .sort((a, b) => a.age - b.age);
  for (const { folder, age } of builds.slice(KEPT)) {
    if (age > LEFT_BEHIND_MS) attempt(() => rmSync(folder, { recursive: true, force: true }));
  }
}

/** Builds the application and answers its folder in `parent`. Safe beside another start and a running application. */
export async function buildRelease(parent: string): Promise<string> {
  const draft = mkdtempSync(join(parent, 'dist-'));
  try {
    await buildApplication(draft);
    const digest = digestOf(draft);
    const folder = join(parent, `dist-${digest}`);
    place(draft, folder, digest);
    removeOld(parent);
    return folder;
  } catch (failure) {
    rmSync(draft, { recursive: true, force: true });
    throw failure;
  }
}
