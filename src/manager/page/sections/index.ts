// What the manager's board shows: the overview, or one of the sections that have a button in the top bar.
import { addTab, isWorkspaceOpen, showView, viewInFront } from '../../../conversations/page/index.ts';
import { $, create, setShown } from '../../../ui/page/index.ts';
import { renderVault } from '../../../vault/page/index.ts';
import { workspaceState } from '../../../workspaces/page/index.ts';
import { renderZuvBoard } from '../overview/index.ts';
import { MANAGER } from '../view-name.ts';

interface Section {
  name: string;
  /** Also names its elements: "zuvVault", "zuvVaultBack", "tbVault". */
  title: string;
  /** Of its button. */
  hint: string;
  render(): void;
}

const SECTIONS: readonly Section[] = [
  { name: 'vault', title: 'Vault', hint: 'Credenciales guardadas', render: renderVault },
];

const OVERVIEW = 'Overview';
const BACK = '← Overview';
const GLOBAL = 'global';

/** For whom the section was opened: a workspace, by its id, or all of them. */
export let dashScope = GLOBAL;

let open: Section | undefined;

const brand = () => document.querySelector('.brandlabel');

export const hasSection = (name: string) => SECTIONS.some((section) => section.name === name);

/** In the top bar, of what the user has in front. */
export function markPlace(): void {
  const isInFront = viewInFront()?.name === MANAGER;
  brand()?.classList.toggle('zuv-on', isInFront && !open);
  for (const section of SECTIONS) $(`tb${section.title}`).ariaPressed = String(isInFront && section === open);
}

/** A section, or without one the overview. */
function showSub(section?: Section): void {
  open = section;
  setShown($('zuvOverview'), !section);
  setShown($('zuvBoardCount'), !section);
  for (const each of SECTIONS) {
    setShown($(`zuv${each.title}`), each === section);
    setShown($(`zuv${each.title}Back`), each === section);
  }
  $('zuvBoardTitle').textContent = section?.title ?? OVERVIEW;
  markPlace();
  // A button that has just gone would take the next words along.
  if (document.activeElement?.closest('#zuvView .hidden')) viewInFront()?.chat?.()?.input.focus();
  (section?.render ?? renderZuvBoard)();
}

export const showOverview = () => showSub();

export function showZuv(): void {
  showView(MANAGER);
  showOverview();
}

export function openSection(name: string, scope: string): void {
  dashScope = scope;
  showView(MANAGER);
  showSub(SECTIONS.find((section) => section.name === name));
}

/** From a workspace, its own. */
const scopeInView = () => (isWorkspaceOpen() && workspaceState.activeWsId) || GLOBAL;

export function startSections(): void {
  brand()?.addEventListener('click', showZuv);
  for (const { name, title, hint } of SECTIONS) {
    addTab({ id: `tb${title}`, textContent: title, title: hint }, () => openSection(name, scopeInView()));
    const back = create('button', { id: `zuv${title}Back`, type: 'button', className: 'bar-btn hidden' }, BACK);
    back.addEventListener('click', showOverview);
    $('zuvBoardTitle').before(back);
  }
}
