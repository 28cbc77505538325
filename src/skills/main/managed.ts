// Skills that are the application's at every start, whatever became of them meanwhile.
import { basename, dirname } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { randomHex } from '../../base/ids.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { statusOf } from '../../base/main/status.ts';
import { removeTreeAsync } from '../../base/main/tree.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { SET_ASIDE } from '../../workspaces/main/links/names.ts';
import { digestOf } from './digest.ts';
import { copySkill, publish } from './transfer.ts';

const DIGEST_SHOWN = 12;

/** The place for a replaced skill: beside the skills folder, where no agent takes it for one. */
const placeAside = (fs: FileSystem, skill: string, mark: string) =>
  `${fs.realpathSync(dirname(skill))}${SET_ASIDE}${basename(skill)}-${mark}`;

/** Keeps what the user made, and each content once: two computers may put their versions back in turn for ever. */
async function keepOrDelete(fs: FileSystem, skill: string, old: string, ours: ReadonlySet<string>): Promise<void> {
  const digest = await digestOf(fs, old);
  const kept = placeAside(fs, skill, digest.slice(0, DIGEST_SHOWN));
  if (ours.has(digest) || statusOf(fs, kept)) await removeTreeAsync(fs, old);
  else fs.renameSync(old, kept);
}

/** Puts our version in the place of whatever has its name. `ours` are the digests of what may be deleted there. */
export async function copyManaged(
  context: MainContext,
  source: string,
  skill: string,
  ours: ReadonlySet<string>,
): Promise<void> {
  const { fs } = context.services;
  let old: string | undefined;
  function takeOut(): void {
    if (!statusOf(fs, skill)) return;
    const aside = placeAside(fs, skill, randomHex(DIGEST_SHOWN / 2));
    fs.renameSync(skill, aside);
    old = aside;
  }
  try {
    await copySkill(context, source, skill, takeOut);
  } catch (failure) {
    attempt(() => old && publish(context, old, skill));
    throw failure;
  }
  const replaced = old;
  if (replaced) await attemptAsync(() => keepOrDelete(fs, skill, replaced, ours));
}
