import { dirname, join, resolve } from 'node:path';
import { attemptAsync, codeOf, messageOf } from '../../../base/answer.ts';
import { freeName } from '../../../base/main/free-name.ts';
import type { Services } from '../../../base/main/services.ts';
import { isAtOrBelow, isBelow } from '../../../base/paths.ts';
import { FOLDER_TEXTS, type FolderLanguage } from '../../folder-texts.ts';
import type { FolderListing, FolderStep, FolderView } from '../../surface-messages.ts';
import type { FolderOptions } from '../../surfaces.ts';
import type { Stage } from './dialog-stage.ts';

const MOST_FOLDERS = 2_000;

type Texts = (typeof FOLDER_TEXTS)[FolderLanguage];

const REASONS = ['ENOENT', 'ENOTDIR', 'EACCES', 'EROFS', 'EEXIST'] as const;

function reasonOf(texts: Texts, failure: unknown): string {
  const code = REASONS.find((each) => each === codeOf(failure));
  return code ? texts[code] : messageOf(failure);
}

async function isFolder({ fs }: Services, path: string): Promise<boolean> {
  return (await attemptAsync(() => fs.promises.stat(path)))?.isDirectory() === true;
}

/** Where a picker opens: the wished folder, or the nearest one above it that exists. */
async function startingFolder(services: Services, wished: string | undefined): Promise<string> {
  let path = resolve(wished || services.folders.home);
  while (path !== dirname(path) && !(await isFolder(services, path))) path = dirname(path);
  return path;
}

async function list(services: Services, texts: Texts, path: string): Promise<FolderListing> {
  const names: string[] = [];
  for (const entry of await services.fs.promises.readdir(path, { withFileTypes: true })) {
    if (entry.name.startsWith('.')) continue;
    const linked = entry.isSymbolicLink() && (await isFolder(services, join(path, entry.name)));
    if (linked || entry.isDirectory()) names.push(entry.name);
  }
  names.sort(new Intl.Collator('es', { numeric: true }).compare);
  const note = names.length > MOST_FOLDERS ? texts.tooMany : '';
  return { path, folders: names.slice(0, MOST_FOLDERS), note };
}

const makesFolder = ({ step }: FolderStep) => step === 'make' || step === 'choose-new';

/** Whether a step leads to the folder above. Several in a row lead further up each time. */
const leadsUp = (reply: FolderStep) => reply.step === 'enter' && reply.name === '..';

/** The folder that a step leads to. */
async function follow(services: Services, texts: Texts, from: string, step: FolderStep): Promise<string> {
  if ('path' in step)
    return resolve(
      from,
      step.path.replace(/^~(?=\/|$)/, () => services.folders.home),
    );
  if (step.step === 'enter') return join(from, step.name);
  const name = step.name.trim();
  if (/^\.{0,2}$|[/\0]/.test(name)) throw new Error(texts.badName);
  await services.fs.promises.mkdir(join(from, name));
  return join(from, name);
}

/**
 * Asks for a folder in a list of the shell's own. The desktop's pickers take no button label, show the question only in
 * their title bar, and belong to no window.
 */
export async function pickFromList(
  services: Services,
  stage: Stage,
  { title, message = '', buttonLabel, defaultPath, newFolder, within, language = 'es' }: FolderOptions,
): Promise<string | null> {
  const texts = FOLDER_TEXTS[language];
  const start = await startingFolder(services, defaultPath);
  const failed = (from: FolderListing, failure: unknown): FolderListing => ({
    ...from,
    note: reasonOf(texts, failure),
  });
  async function listingOf(path: string): Promise<FolderListing> {
    const listing = await list(services, texts, path);
    const isOutside = within && !isAtOrBelow(path, within.folder);
    if (newFolder && path === start && !isOutside) {
      return { ...listing, offer: await freeName(services, path, newFolder) };
    }
    if (!within || isBelow(path, within.folder)) return listing;
    return { ...listing, note: within.reason, refused: isOutside ? 'altogether' : 'itself' };
  }
  let listing = await listingOf(start).catch((failure) => failed({ path: start, folders: [], note: '' }, failure));
  const view = (): FolderView => ({ type: 'folder', title, message, buttonLabel, language, ...listing });

  return new Promise((answer) => {
    let steps = Promise.resolve();
    let isMaking = false;
    let isOver = false;
    const dialog = stage(view(), (reply) => {
      if (reply.step === 'dismiss' || reply.step === 'button') finish(null);
      // A second press would make the folder once more, inside the new one.
      else if (!isMaking) {
        isMaking = makesFolder(reply);
        // On a slow disk the folder of the step before is not on screen yet, so the user means the one that is.
        const { path } = listing;
        steps = steps.then(() => take(leadsUp(reply) ? listing.path : path, reply));
      }
    });

    function finish(path: string | null): void {
      isOver = true;
      dialog.close();
      answer(path);
    }

    async function take(from: string, step: FolderStep): Promise<void> {
      if (isOver) return;
      try {
        listing = await listingOf(await follow(services, texts, from, step));
        const isChosen = step.step === 'choose' || step.step === 'choose-new';
        if (isChosen && !listing.refused && !listing.offer) return finish(listing.path);
      } catch (failure) {
        listing = failed(listing, failure);
      }
      if (makesFolder(step)) isMaking = false;
      dialog.update(view());
    }
  });
}
