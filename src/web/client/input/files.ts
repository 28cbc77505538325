// Files that the user brings along by a drop or a paste. They do not reach the server yet.
import type { Parts } from '../parts.ts';

const NOT_YET = 'Adjuntar archivos todavía no funciona desde el navegador.';

export function refuseFiles({ tools }: Parts): void {
  /** A picture that the user moves within a text carries a file too. */
  let isOwnDrag = false;

  const hasFiles = (carried: DataTransfer | null) => carried?.types.includes('Files') === true;

  document.addEventListener('dragstart', () => {
    isOwnDrag = true;
  });
  // No end is told when the page has taken away what was dragged. The pointer moves again only after one.
  for (const type of ['dragend', 'pointermove'] as const) {
    document.addEventListener(type, () => {
      isOwnDrag = false;
    });
  }
  // Left alone, the browser would open the file in place of the page.
  for (const type of ['dragover', 'drop'] as const) {
    document.addEventListener(type, (event) => {
      if (isOwnDrag || !hasFiles(event.dataTransfer)) return;
      event.preventDefault();
      if (type === 'drop') tools.notice(NOT_YET);
    });
  }
  document.addEventListener('paste', (event) => {
    const { clipboardData } = event;
    // Office programs add a picture of the text.
    if (!hasFiles(clipboardData) || clipboardData?.types.includes('text/plain')) return;
    event.preventDefault();
    tools.notice(NOT_YET);
  });
}
