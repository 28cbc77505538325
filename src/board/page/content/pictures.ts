import { attemptAsync } from '../../../base/answer.ts';
import { outside } from '../outside.ts';
import { decodedPath, isFileUrl, storedSource } from './files.ts';

async function hydrate(image: HTMLImageElement): Promise<void> {
  const source = storedSource(image);
  const answer = await attemptAsync(() => outside.api.attachDataUrl(decodedPath(source) ?? source));
  // Meanwhile the picture may have gone, or be another one.
  if (!answer?.ok || !image.isConnected || image.getAttribute('src') !== source) return;
  image.dataset.zuvSrc = source;
  image.src = answer.url;
}

/** Starts showing the pictures that are stored as files, which the page itself may not read. */
export function kbHydrateImages(root: ParentNode): void {
  for (const image of root.querySelectorAll<HTMLImageElement>('img:not([data-zuv-src])')) {
    if (isFileUrl(storedSource(image))) void hydrate(image);
  }
}

/**
 * The picture that a click has selected: not while words or others are selected, too, nor once the caret is elsewhere.
 */
export function selectedImage(host: HTMLElement): HTMLImageElement | undefined {
  const selection = getSelection();
  const image = host.querySelector<HTMLImageElement>('img.kb-img-sel');
  if (!image || !selection?.containsNode(image) || String(selection).trim()) return undefined;
  const isWithOthers = [...host.querySelectorAll('img')].some((one) => one !== image && selection.containsNode(one));
  return isWithOthers ? undefined : image;
}
