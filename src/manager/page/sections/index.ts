// What the manager's board shows: the overview, or one of the sections that have a button in the top bar.
import {
  addTab,
  type ChatPanel,
  isWorkspaceOpen,
  type ManagerSection,
  scrollToBottom,
  showView,
  viewInFront,
} from '../../../conversations/page/index.ts';
import { loopPanel, renderLoopsView } from '../../../loops/page/index.ts';
import { renderPromptsView } from '../../../prompts/page/index.ts';
import { renderSkillsView } from '../../../skills/page/index.ts';
import { $, create, setShown } from '../../../ui/page/index.ts';
import { renderVault } from '../../../vault/page/index.ts';
import { workspaceState } from '../../../workspaces/page/index.ts';
import { zuvPanel } from '../chat/state.ts';
import { renderZuvBoard } from '../overview/index.ts';
import { MANAGER } from '../view-name.ts';

interface Section {
  name: ManagerSection;
  /** Its title, which also names its elements: "zuvVault", "zuvVaultBack", "tbVault". */
  title: string;
  /** The tooltip of its button. */
  hint: string;
  render(): void;
  /** The chat beside it, in the place of the manager's. */
  chat?: ChatPanel;
}

const SECTIONS: readonly Section[] = [
  { name: 'prompts', title: 'Prompts', hint: 'Reglas y prompts', render: renderPromptsView },
  { name: 'skills', title: 'Skills', hint: 'Lo que saben hacer tus agentes', render: renderSkillsView },
  { name: 'loops', title: 'Loops', hint: 'Tareas que se repiten solas', render: renderLoopsView, chat: loopPanel },
  { name: 'vault', title: 'Vault', hint: 'Credenciales guardadas', render: renderVault },
];

const OVERVIEW = 'Overview';
const BACK = '← Overview';
const GLOBAL = 'global';

/** Whom the last section was opened for: a workspace, by its id, or all of them. */
let dashScope = GLOBAL;

let open: Section | undefined;

const brand = () => document.querySelector('.brandlabel');

/** What of the manager's view is open, and for whom. */
export const sectionOpen = () => [open?.name ?? null, dashScope];

export const chatInView = (): ChatPanel => open?.chat ?? zuvPanel;

/** Shows the chat of what is open. It comes into the page when it is first shown. */
function showChat(): void {
  const chat = chatInView();
  if (!chat.el.isConnected) $('zuvView').append(chat.el);
  for (const each of [zuvPanel, loopPanel]) setShown(each.el, each === chat);
  scrollToBottom(chat);
}

/** Marks in the top bar what the user has in front. */
export function markPlace(): void {
  const isInFront = viewInFront()?.name === MANAGER;
  brand()?.classList.toggle('zuv-on', isInFront && !open);
  for (const section of SECTIONS) $(`tb${section.title}`).ariaPressed = String(isInFront && section === open);
}

/** Shows a section, or without one the overview. */
function showSub(section?: Section): void {
  open = section;
  setShown($('zuvOverview'), !section);
  setShown($('zuvBoardCount'), !section);
  for (const each of SECTIONS) {
    setShown($(`zuv${each.title}`), each === section);
    setShown($(`zuv${each.title}Back`), each === section);
  }
  $('zuvBoardTitle').textContent = section?.title ?? OVERVIEW;
  showChat();
  markPlace();
  // A button that has just gone would take the next words along.
  if (document.activeElement?.closest('#zuvView .hidden')) viewInFront()?.chat?.()?.input.focus();
  (section?.render ?? renderZuvBoard)();
}

const scopeInView = () => (isWorkspaceOpen() && workspaceState.activeWsId) || GLOBAL;

export const showOverview = () => showSub();

export function showZuv(): void {
  showView(MANAGER);
  showOverview();
}

/** Opens a section. Without a workspace it is for the one that is open; from the manager's view, for all. */
export function openSection(name: ManagerSection, scope = scopeInView()): void {
  dashScope = scope;
  showView(MANAGER);
  showSub(SECTIONS.find((section) => section.name === name));
}

export function startSections(): void {
  brand()?.addEventListener('click', showZuv);
  for (const { name, title, hint } of SECTIONS) {
    addTab({ id: `tb${title}`, textContent: title, title: hint }, () => openSection(name));
    const back = create('button', { id: `zuv${title}Back`, type: 'button', className: 'bar-btn hidden' }, BACK);
    back.addEventListener('click', showOverview);
    $('zuvBoardTitle').before(back);
  }
}
