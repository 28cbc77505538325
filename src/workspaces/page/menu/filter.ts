import { setShown } from '../../../ui/page/index.ts';

/** Shows the chips whose name contains the text. One that is being renamed has no name, so any filter hides it. */
export function filtraEspacios(menu: ParentNode, text: string): void {
  const wanted = text.trim().toLowerCase();
  for (const chip of menu.querySelectorAll('.ws-chip')) {
    const name = chip.querySelector('.ws-name')?.textContent ?? '';
    setShown(chip, name.toLowerCase().includes(wanted));
  }
}
