// The list of prompts, and the editor that it opens.
import { attemptAsync } from '../../base/answer.ts';
import { type Card, draftIds, hasDraft, openEditor, paintCards } from '../../rules/page/index.ts';
import { $, showToast } from '../../ui/page/index.ts';
import { startState, workspaceState } from '../../workspaces/page/index.ts';
import { iconOf, type Scope, shortDesc, titleOf } from '../cards.ts';
import type { PromptEntry, PromptKind } from '../channels.ts';
import { outside } from './outside.ts';

const GLOBAL: Scope = { id: '', name: 'Global', folder: null };
const NONE = 'Aún no hay prompts.';
const [ACTIVE, DRAFT] = ['active', 'borrador'];
const HINTS = { active: 'Active project prompt — click to view/edit', saved: 'Saved prompt — click to view' };
const UNREADABLE = 'Este prompt no se puede leer. Sigue en su sitio, sin cambios.';

/** Each look at the prompts has a number, and so has each click on one: only the latest counts. */
let looks = 0;
let clicks = 0;

let shown: { scope: Scope; entry: PromptEntry }[] = [];

const isSeen = () => $('zuvPromptsList').checkVisibility();

/** The scopes whose prompts are listed. A workspace without a folder would be taken for the global one. */
const scopes = (): Scope[] => [
  GLOBAL,
  ...workspaceState.WORKSPACES.flatMap(({ id, name, folder }) => (folder ? { id, name, folder } : [])),
];

async function open(scope: Scope, { name, file, kind }: PromptEntry): Promise<void> {
  const click = ++clicks;
  const text = await attemptAsync(() => outside.api.promptRead(scope.folder, file, kind));
  if (click !== clicks || !isSeen()) return;
  if (typeof text === 'string') showPromptModal(name, text, scope, file, kind);
  else showToast(UNREADABLE);
}

function cardOf({ scope, entry }: (typeof shown)[number]): Card {
  const { file, kind, icon, desc } = entry;
  const id = draftId(scope, file, kind);
  return {
    key: id,
    ...iconOf(icon, scope.folder ?? startState._zuvRootCached),
    title: titleOf(scope.name, entry),
    badges: [...(kind === 'active' ? [ACTIVE] : []), ...(hasDraft(id) ? [DRAFT] : [])],
    desc: shortDesc(desc),
    hint: `${HINTS[kind]} · ${scope.name}`,
    open: () => void open(scope, entry),
  };
}

const paintPrompts = () => paintCards($('zuvPromptsList'), shown.map(cardOf), NONE);

/** Saved prompts whose file has gone, while words of the user's still wait for it. */
function draftsLeft(scope: Scope, entries: PromptEntry[]): PromptEntry[] {
  const kind = 'saved';
  const prefix = draftId(scope, '', kind);
  const files = draftIds().flatMap((id) => (id.startsWith(prefix) ? id.slice(prefix.length) : []));
  const lost = files.filter((file) => !entries.some((entry) => entry.kind === kind && entry.file === file));
  return lost.map((file) => ({ name: file.replace(/\.md$/, ''), desc: '', icon: '', file, kind }));
}

export async function renderPromptsList(): Promise<void> {
  const look = ++looks;
  const found: typeof shown = [];
  // A slow drive holds up what comes after it. Until then, that stays as it was.
  let before = shown;
  for (const scope of scopes()) {
    const entries = (await attemptAsync(() => outside.api.promptsList(scope.folder))) ?? [];
    if (look !== looks) return;
    found.push(...[...entries, ...draftsLeft(scope, entries)].map((entry) => ({ scope, entry })));
    before = before.filter((old) => old.scope.id !== scope.id);
    shown = [...found, ...before];
    if (shown.length > 0) paintPrompts();
  }
  shown = found;
  paintPrompts();
}

const TEXT = 'Prompt';
const SAVE = 'Save';
const NOTES = { active: 'Active prompt — takes effect on new runs.', saved: 'Saved prompt.' };
const FAILED = 'Could not save prompt.';
const BOTH_KEPT = 'Guardado. Alguien había cambiado este prompt mientras escribías: su texto está en ';
const OWN_KEPT = 'Alguien ha cambiado este prompt mientras escribías, y vale su texto. El tuyo está guardado en ';
const BOTH_KEPT_MS = 8000;

const draftId = ({ id }: Scope, file: string, kind: PromptKind) => `prompt:${kind}:${id}:${file}`;

function showPromptModal(title: string, text: string, scope: Scope, file: string, kind: PromptKind): void {
  async function save([content = '']: string[], [before = '']: string[]): Promise<boolean> {
    const answer = await attemptAsync(() => outside.api.promptSave(scope.folder, title, content, kind, file, before));
    if (!answer?.ok) {
      showToast(FAILED);
      return false;
    }
    const { kept, keptOwn } = answer;
    if (kept || keptOwn) showToast(`${kept ? BOTH_KEPT : OWN_KEPT}«${kept || keptOwn}».`, BOTH_KEPT_MS);
    return true;
  }

  openEditor({
    id: draftId(scope, file, kind),
    heading: title,
    fields: [{ label: TEXT, text, isLong: true }],
    note: NOTES[kind],
    button: SAVE,
    save,
    onClose() {
      paintPrompts();
      void renderPromptsList();
    },
  });
}
