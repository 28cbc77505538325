// What an agent is told on each turn, after the conversation. Each note begins with a blank line.
import { join } from 'node:path';
import type { CompatModel } from '../../../agents/main/claude/index.ts';
import { APP_NAME } from '../../../base/product.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { CredentialVault } from '../../../vault/main/index.ts';
import { dataRoot } from '../../../workspaces/main/index.ts';
import { currentLang, type LanguageMandate } from '../../language.ts';
import { contentOf } from '../../transcript.ts';
import type { Turn, TurnPrompt } from '../turn.ts';

const LANGUAGE_NAMES = { ENGLISH: 'English', SPANISH: 'Spanish' };

const note = (...sentences: string[]) => `\n\n[${sentences.join(' ')}]`;

export const reviewWarning = (): string =>
  note(
    'ANTES DE EMPEZAR — REGLA INNEGOCIABLE DE ESTA CUENTA: esta tarea exige ejecutar la revisión cruzada',
    '(codex-review / claude-review) durante este mismo turno y antes de responder. Inclúyela en tu plan desde el',
    `primer paso: no es opcional ni un añadido de última hora. ${APP_NAME} comprueba si esa CLI se ejecutó; si no,`,
    'fuerza una pasada correctiva y marca tu respuesta con un aviso de incumplimiento.',
  );

export function languageNote(mandate: LanguageMandate | undefined): string {
  const language = LANGUAGE_NAMES[mandate ?? currentLang];
  if (!mandate) {
    return note(
      `Prefer replying in ${language}. Use another language only when the user's latest message explicitly asks for`,
      'it. Never mention or explain your choice of language.',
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

export const modelNote = (shownName: string): string =>
  note(
    `MODEL CONTEXT: ${APP_NAME} is running you as ${shownName}, the model the user selected. ${APP_NAME} is`,
    'multi-model: the user can switch to the model of another house at any time, and the',
    'conversation stays the same across switches. So all earlier messages are your own context, and earlier replies',
    'that name another model are expected and correct: never call them wrong. Asked which model you are, answer',
    `briefly "${shownName}". That name is authoritative: do not contradict it, and do not explain the backend, the`,
    'CLI or how you are run.',
  );

export const identityNoteOf = ({ name, maker }: CompatModel): string =>
  note(
    `IDENTITY: you are ${name}, made by ${maker}, working as an agent of ${APP_NAME}. Your harness is compatible with`,
    'Claude Code, so its own instructions say «Claude Code». That describes the harness, not you: you are not Claude',
    'and were not made by Anthropic. Everything else in those instructions applies to you exactly as written.',
  );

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

const memoryNote = (root: string): string =>
  note(
    "MEMORY & TRANSCRIPTS: every workspace keeps its agents' memory in .zuv/memory inside its own folder, for example",
    `${join(root, '<workspace>', '.zuv', 'memory')}. Yours, as the manager, is in`,
    `${join(root, '.zuv', 'agent', 'memory')}. The Claude CLI's project entries are links into these folders, so a`,
    'backup of the data root includes all memory. Asked exactly where something is, do not guess: confirm with a',
    'listing.',
  );

export type VaultListings = Pick<CredentialVault, 'vaultSnapshot' | 'vaultIndex'>;

const VAULT_TRIGGER =
  /\b(?:api|key|token|secret|password|passwd|login|creden[tc]ial|ssh|deploy|despliegue|server|servidor|vps|vault|oauth|bearer|access[_-]?key)\b|\.env\b|\bcontraseñ\w/i;

/**
 * What the prompt says of the vault. Its values go only into one that may need them; every other gets the names. What
 * the other side of a shared chat says needs none: the reply would take them there.
 */
export function vaultBlock(
  vault: VaultListings,
  { mode, readOnly }: Turn,
  recent: readonly ChatMessage[],
): Pick<TurnPrompt, 'noteB' | 'vaultInjected'> {
  const isManager = mode === 'manager';
  const vaultInjected =
    readOnly !== true &&
    (isManager || recent.some((message) => !message._shared && VAULT_TRIGGER.test(contentOf(message))));
  const block = vaultInjected ? vaultValuesNote(vault.vaultSnapshot()) : vaultNamesNote(vault.vaultIndex());
  const root = isManager && dataRoot.zuvRootPath;
  return { vaultInjected, noteB: root ? block + memoryNote(root) : block };
}
