// What an agent is told on each turn, after the conversation. Each note begins with a blank line.
import { join } from 'node:path';
import type { CompatModel } from '../../../agents/main/claude/index.ts';
import { APP_NAME } from '../../../base/product.ts';
import { isAnswer, isEnding } from '../../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { drives, esNotaDeLaApp } from '../../../outcome/tasks/kinds.ts';
import { KEPT_PROJECT } from '../../../vault/kept.ts';
import type { CredentialVault } from '../../../vault/main/index.ts';
import { partOf, vaultIndex, vaultOrWhy, vaultSnapshot } from '../../../vault/views.ts';
import { dataRoot } from '../../../workspaces/main/index.ts';
import { currentLang, type LanguageMandate } from '../../language.ts';
import { contentOf } from '../../transcript.ts';
import type { Turn, TurnPrompt } from '../turn.ts';
import { type VaultAccess, vaultAccess } from '../vault-access.ts';

/**
 * Keyed by the values that a mandate and `currentLang` take, so either can look up its name.
 */
const LANGUAGE_NAMES = { ENGLISH: 'English', SPANISH: 'Spanish' };

/**
 * The parts are joined by one space, so `note('a', 'b')` gives '[a b]' after its blank line.
 * Callers break their text between words and leave no space at either end.
 */
const note = (...sentences: string[]) => `\n\n[${sentences.join(' ')}]`;

export const reviewWarning = (): string =>
  note(
    'ANTES DE EMPEZAR — REGLA INNEGOCIABLE DE ESTA CUENTA: esta tarea exige ejecutar la revisión cruzada',
    '(codex-review / claude-review) durante este mismo turno y antes de responder. Inclúyela en tu plan desde el',
    `primer paso: no es opcional ni un añadido de última hora. ${APP_NAME} comprueba si esa CLI se ejecutó; si no,`,
    'fuerza una pasada correctiva y marca tu respuesta con un aviso de incumplimiento.',
  );

/**
 * Without a mandate the note states a preference, for the language of `currentLang`. With one it
 * is an order, which yields only to a message that asks for another language.
 */
export function languageNote(mandate: LanguageMandate | undefined): string {
  const language = LANGUAGE_NAMES[mandate ?? currentLang];
  if (!mandate) {
    return note(
      `Prefer replying in ${language}. Use another language only when one of the user's rules or his latest message`,
      'explicitly asks for it. Never mention or explain your choice of language.',
    );
  }
  return note(
    `OUTPUT LANGUAGE — NON-NEGOTIABLE: write your whole reply in ${language}, whatever the language of the user's`,
    "message, the project's files or the conversation. This overrides every other language preference. Only a message",
    'that explicitly asks for another language gets its reply in that one. Never mention or explain your choice of',
    'language.',
  );
}

export const folderNote = (folder: string): string =>
  note(
    `Your default working folder is ${folder} — create, save and look for files there unless the user says`,
    'otherwise.',
  );

/**
 * The conversation keeps its replies when the model changes, so some may name another model. The
 * note has the agent take them as its own.
 */
export const modelNote = (shownName: string): string =>
  note(
    `MODEL CONTEXT: ${APP_NAME} is running you as ${shownName}, the model the user selected. ${APP_NAME} is`,
    'multi-model: the user can switch to the model of another house at any time, and the',
    'conversation stays the same across switches. So all earlier messages are your own context, and earlier replies',
    'that name another model are expected and correct: never call them wrong. Asked which model you are, answer',
    `briefly "${shownName}". That name is authoritative: do not contradict it, and do not explain the backend, the`,
    'CLI or how you are run.',
  );

/**
 * `modelNote` gives the same name just before. This adds the maker, because the harness's own
 * instructions speak of another product.
 */
export const identityNoteOf = ({ name, maker }: CompatModel): string =>
  note(
    `IDENTITY: you are ${name}, made by ${maker}, working as an agent of ${APP_NAME}. Your harness is compatible with`,
    'Claude Code, so its own instructions say «Claude Code». That describes the harness, not you: you are not Claude',
    'and were not made by Anthropic. Everything else in those instructions applies to you exactly as written.',
  );

/**
 * `listing` is the text of the values or, when `vaultOrWhy` gives a string in place of a vault,
 * that string.
 */
const vaultValuesNote = (listing: string): string =>
  note(
    "CURRENT VAULT CONTENTS — the user's own credentials, decrypted for you. Read and use them freely (say, an API",
    'key to wire up a panel or call a service); the manager may also update, reorganise or delete them. The',
    `encryption only protects them at rest, from outside ${APP_NAME}; it is no secret from you. Never say that you`,
    `cannot read the vault.\n${listing}\n`,
  );

/**
 * Names the vault's entries. Only a word in the conversation brings the values, and the user's "sí" holds none: the
 * question has to.
 */
const vaultNamesNote = (listing: string): string =>
  note(
    `VAULT (encrypted credential store) holds these entries (names only, to save tokens):\n${listing}\nTheir full`,
    'values are available whenever a task needs them: ask the user to confirm, with the word "vault" in your question',
    '(untranslated), and they will be provided with the next turn. Never claim that the vault is unreadable.',
  );

/**
 * '<workspace>' is printed as it stands, for the agent to fill in, and `join` writes the paths
 * with the platform's own separator.
 */
const memoryNote = (root: string): string =>
  note(
    "MEMORY & TRANSCRIPTS: every workspace keeps its agents' memory in .zuv/memory inside its own folder, for example",
    `${join(root, '<workspace>', '.zuv', 'memory')}. Yours, as the manager, is in`,
    `${join(root, '.zuv', 'agent', 'memory')}. The Claude CLI's project entries are links into these folders, so a`,
    'backup of the data root includes all memory. Asked exactly where something is, do not guess: confirm with a',
    'listing.',
  );

/** How a value comes that the user has to name. */
const BY_NAME =
  'The value of one comes once the user has named it. When a task needs one, ask for it by its full name in the question ' +
  'itself, as in "May I use «NAME»?": with a yes it comes with the next turn.';

const sharedValuesNote = (listing: string): string =>
  note(
    'CREDENTIALS THAT THE USER HAS NAMED, decrypted for you. Use them for the work, and write no value into your reply:',
    `other people may read this chat.\n${listing}\n`,
  );

/**
 * Ends with the way to get a value, since in a shared chat a word such as "login" brings none.
 */
const sharedNamesNote = (listing: string): string =>
  note(
    'VAULT (encrypted credential store) holds these entries. You get only their names, because other people may read',
    `this chat:\n${listing}\n${BY_NAME} Never claim that the vault is unreadable.`,
  );

const keptNote = (listing: string): string =>
  note(`Values that were deleted from the vault or replaced stay there for 30 days:\n${listing}\n${BY_NAME}`);

export type VaultListings = Pick<CredentialVault, 'loadVault'>;

/**
 * The closing `\b` asks for whole words: 'password' hits and 'passwords' does not. An underscore
 * counts as a letter there, so 'api_client' misses, and 'ACCESS_KEY' hits through its own
 * alternative. 'contraseñ' needs one more letter, as in 'contraseñas'; '.env' hits in 'prod.env'
 * but not in 'process.environment'. There is no `g` flag, so `test` carries no position over from
 * one message to the next.
 */
const VAULT_TRIGGER =
  /\b(?:api|key|token|secret|password|passwd|login|creden[tc]ial|ssh|deploy|despliegue|server|servidor|vps|vault|oauth|bearer|access[_-]?key)\b|\.env\b|\bcontraseñ\w/i;

/**
 * Whether this user or an agent has said it. The application speaks of a spent "token limit", and repeats what was run.
 * Only its notes on the open task bring words of the user: those of a card that he has edited.
 */
const isSaid = (message: ChatMessage, openTask: readonly ChatMessage[]) =>
  isAnswer(message) ? !isEnding(message) : drives(message) && (!esNotaDeLaApp(message) || openTask.includes(message));

/** Whether the prompt may need values. */
const needsValues = ({ mode }: Turn, openTask: readonly ChatMessage[], recent: readonly ChatMessage[]) =>
  mode === 'manager' || recent.some((message) => VAULT_TRIGGER.test(contentOf(message)) && isSaid(message, openTask));

/**
 * What the prompt says of the vault: names, then values. Those go only into one that may need them, and what
 * `vaultAccess` closes into none.
 */
function vaultNotes(
  { loadVault }: VaultListings,
  turn: Turn,
  openTask: readonly ChatMessage[],
  recent: readonly ChatMessage[],
): [names: string, values: string] {
  // `readOnly` can also be 'soft', which leaves the values open; the checks below compare with
  // `true` for that reason.
  const { isShared, readOnly } = turn;
  // In a shared chat this is false whatever was said, so trigger words count for nothing there.
  const isNeeded = !isShared && readOnly !== true && needsValues(turn, openTask, recent);
  const [namesNote, valuesNote] = isShared ? [sharedNamesNote, sharedValuesNote] : [vaultNamesNote, vaultValuesNote];
  const vault = vaultOrWhy(loadVault);
  // A string here is the reason why there is no vault. It fills one note, the one that the turn
  // would have had, and no entry is looked at.
  if (typeof vault === 'string') return isNeeded ? ['', valuesNote(vault)] : [namesNote(vault), ''];

  const mayHave = vaultAccess(turn, openTask);
  const isKept = (project: string) => !isShared && project === KEPT_PROJECT;
  // `mayHave` has a say on each entry that gets this far. A kept entry does not wait for a trigger
  // word, and in a shared chat no entry does: 'Cobra con Stripe' gives the value of 'Stripe' there
  // and leaves 'banco' a mere name.
  const isGiven: VaultAccess = (project, name) =>
    readOnly !== true && (isNeeded || isShared || isKept(project)) && mayHave(project, name);
  const given = partOf(vault, isGiven);
  // What is not given is split once more by `isKept`, so an entry stands in one of three lists:
  // given, named or kept. In a shared chat `isKept` is false throughout, and the kept entries are
  // listed among the other names.
  const others = partOf(vault, (project, name) => !isGiven(project, name));
  const names = partOf(others, (project) => !isKept(project));
  const kept = partOf(others, isKept);
  // An empty list writes no note, so an empty vault leaves both texts empty.
  return [
    (names.size > 0 ? namesNote(vaultIndex(names)) : '') + (kept.size > 0 ? keptNote(vaultIndex(kept)) : ''),
    given.size > 0 ? valuesNote(vaultSnapshot(given)) : '',
  ];
}

/**
 * `recent` is searched for words that call for values. `openTask` also goes to `vaultAccess`,
 * which settles the single entries.
 */
export function vaultBlock(
  vault: VaultListings,
  turn: Turn,
  openTask: readonly ChatMessage[],
  recent: readonly ChatMessage[],
): Pick<TurnPrompt, 'noteB' | 'vaultInjected'> {
  const [names, values] = vaultNotes(vault, turn, openTask, recent);
  // False in other modes, and empty when there is no root path; either way the memory note is left
  // out.
  const root = turn.mode === 'manager' && dataRoot.zuvRootPath;
  return { vaultInjected: values !== '', noteB: names + values + (root ? memoryNote(root) : '') };
}
