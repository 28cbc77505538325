import { attemptAsync } from '../../../base/answer.ts';
import { fileUrl } from '../../../base/paths.ts';
import { create } from '../../../ui/page/index.ts';
import { isImageName } from '../../image-names.ts';
import type { Attachment } from '../../records.ts';
import { openLocalLink } from '../links/local-links.ts';
import { outside } from '../outside.ts';
import { showPreview } from './preview.ts';

async function dataUrlOf(path: string): Promise<string | undefined> {
  const answer = await attemptAsync(() => outside.api.attachDataUrl(path));
  return answer?.ok ? answer.url : undefined;
}

/** Whether the browser can show the picture. Chromium reads neither HEIC nor TIFF. */
const canBeDrawn = (src: string) =>
  attemptAsync(() =>
    create('img', { src })
      .decode()
      .then(() => true),
  );

/** Opens an image in the preview; any other file, and an image that cannot be shown, in the system's application. */
export async function openAttachment({ name, path }: Attachment): Promise<void> {
  const url = isImageName(name) && (await dataUrlOf(path));
  if (url && (await canBeDrawn(url))) showPreview(url, name, path);
  else await openLocalLink(document, path, '');
}

/** A small picture that fills itself. It stays without a source when the picture is missing or cannot be drawn. */
export function thumbnailOf({ name, path }: Attachment): HTMLImageElement {
  const image = create('img', { className: 'att-thumb', alt: name, decoding: 'async', draggable: false });
  image.dataset.zuvSrc = fileUrl(path);
  image.addEventListener('error', () => image.removeAttribute('src'));
  void dataUrlOf(path).then((url) => {
    if (url) image.src = url;
  });
  return image;
}

function buttonOf(attachment: Attachment): HTMLElement {
  const { name } = attachment;
  const label = create('span', { className: 'att-name' }, name);
  const button = create('button', { type: 'button', title: name, ariaLabel: `Abrir ${name}` });
  if (isImageName(name)) {
    button.className = 'att-item';
    button.append(label, thumbnailOf(attachment));
  } else {
    button.className = 'att-file';
    button.append(create('span', { className: 'glyph glyph-clip' }, '📎 '), label);
  }
  button.addEventListener('click', () => void openAttachment(attachment));
  return button;
}

export function buildAttachRow(attachments: Attachment[]): HTMLElement {
  return create('div', { className: 'att-row' }, ...attachments.map(buttonOf));
}
