import { fileUrl } from '../../../base/paths.ts';
import { $, closeModal, onBackdropClick, openModal } from '../../../ui/page/index.ts';

export function startPreview(): void {
  $('previewClose').addEventListener('click', closePreview);
  onBackdropClick($('preview'), closePreview);
}

export function showPreview(url: string, name: string, path: string): void {
  const image = $<HTMLImageElement>('previewImg');
  image.dataset.zuvSrc = fileUrl(path);
  Object.assign(image, { src: url, alt: name });
  Object.assign($('previewName'), { textContent: name, title: name });
  openModal($('preview'), { focus: $('previewClose'), onEscape: closePreview });
}

function closePreview(): void {
  closeModal($('preview'));
  $('previewImg').removeAttribute('src');
}
