import { button, make } from '../elements.ts';
import type { Parts } from '../parts.ts';

/**
 * Makes the button that adds files, for whoever can neither paste nor drop one, as on a phone. They go into the text
 * that was used last.
 */
export function createFileChooser(parts: Parts): HTMLElement {
  const chooser = make('input', { type: 'file', multiple: true, hidden: true });
  chooser.addEventListener('change', () => {
    const files = [...(chooser.files ?? [])];
    // Otherwise the same file could not be chosen again.
    chooser.value = '';
    parts.tools.close();
    parts.uploads.send(undefined, files);
  });
  return make(
    'span',
    {},
    button('Adjuntar archivos', () => chooser.click()),
    chooser,
  );
}
