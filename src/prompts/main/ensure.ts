import { dirname, join, resolve } from 'node:path';
import { attemptAsync } from '../../base/answer.ts';
import type { FileSystem, Services } from '../../base/main/services.ts';
import { existingRealPath, statusOf } from '../../base/main/status.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { activePromptOf, scopeFolder } from './place.ts';
import { readProjectFile } from './project-file.ts';

const OLD = 'CLAUDE.md';

/** The paths of those entries that git does not track. One of which that cannot be told is not among them. */
export type Untracked = (services: Services, entries: { folder: string; names: string[] }[]) => Promise<Set<string>>;

/**
 * Whether the link leads to this path. Then what stands there, be it a link itself, is the one text under both names.
 */
const leadsTo = (fs: FileSystem, link: string, path: string) =>
  statusOf(fs, link)?.isSymbolicLink() && resolve(dirname(link), fs.readlinkSync(link)) === path;

/** Makes an older version's prompt, or Claude Code's own, everybody's. */
async function takeOver({ services }: MainContext, untracked: Untracked, folder: string): Promise<void> {
  const { fs, clock } = services;
  const [old, prompt] = [join(folder, OLD), activePromptOf(folder)];
  if (!statusOf(fs, old) || leadsTo(fs, prompt, old)) return;
  const isOurs = (await untracked(services, [{ folder, names: [OLD] }])).has(old);
  const status = statusOf(fs, old);
  const current = statusOf(fs, prompt);
  // An empty one is our own, made before there was another text. A link to nothing holds none either.
  const givesWay = !existingRealPath(fs, prompt) || (current?.isFile() && current.size === 0);
  if (!isOurs) {
    // Its team would find it deleted. So it stays, and a link brings it to every model.
    if (!givesWay || !readProjectFile(fs, folder, OLD)) return;
    if (current) fs.unlinkSync(prompt);
    fs.symlinkSync(OLD, prompt);
  } else if (status?.isSymbolicLink()) fs.unlinkSync(old);
  else if (status?.isFile()) fs.renameSync(old, givesWay ? prompt : `${old}.bak-${clock.now()}`);
}

/** Makes the folder's `PROMPT.md` exist. Never rejects. */
export async function ensurePromptFile(context: MainContext, folder: string, untracked: Untracked): Promise<void> {
  const { fs } = context.services;
  await attemptAsync(async () => {
    if (!folder || !scopeFolder(context, folder)) return;
    // Some drives know no links.
    await attemptAsync(() => takeOver(context, untracked, folder));
    // The folder may have gone meanwhile.
    const prompt = activePromptOf(folder);
    if (scopeFolder(context, folder) && !statusOf(fs, prompt)) fs.writeFileSync(prompt, '', { flag: 'wx' });
  });
}
