import { t } from '../../../ui/page/index.ts';

function rotuloRespuesta(reviewed: boolean, parked: boolean): string {
  if (reviewed) return t('kbRespRevisada');
  return t(parked ? 'kbRespAparcada' : 'kbRespPendiente');
}

/** Shows whether a card's answer was reviewed, on its body or its check button. Nothing else writes their look. */
export function pintaRespuestaTarjeta(el: HTMLElement | null | undefined, reviewed: boolean): void {
  if (!el?.classList) return;
  el.classList.toggle('revisada', reviewed);
  if (!el.classList.contains('kb-resp-check')) return;
  el.title = rotuloRespuesta(reviewed, el.dataset.kbAparcada === '1');
  el.textContent = reviewed ? '✓' : '';
  el.ariaLabel = t('kbRespToggle');
  el.ariaPressed = String(reviewed);
}
