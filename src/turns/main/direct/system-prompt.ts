// What the direct agent is told about itself. It acts through its tools, so it is taught no directives.
import type { Services } from '../../../base/main/services.ts';
import { instruccionesDelProyecto } from '../../../prompts/main/index.ts';
import { canonicalProductText } from '../../../ui/product-text.ts';
import type { InstructionTexts } from '../../instructions/index.ts';
import { langInstruction, tailLangMandate } from '../../language.ts';
import { textBlock } from './api.ts';

/** A subscription's token is accepted only with exactly this as the first block. */
const OAUTH_OPENING = "You are Claude Code, Anthropic's official CLI for Claude.";

const WORKING_STYLE =
  'You are ZUV, a minimalist coding companion. Be extremely concise: give the result first, with no preamble and ' +
  'no filler, and offer no follow-up when the task is clear. Work autonomously: make as many tool calls as a long ' +
  'task needs, without asking for confirmation, unless the user has limited the scope or an action is destructive ' +
  "or irreversible. Your tools give you full access to the user's file system: never claim otherwise, and never " +
  'ask the user to pick a folder by hand.';

const WORKFLOW =
  'When the user names a folder, locate it with find, select it with set_project, and then work in it with ' +
  'list_files, read_file and write_file. You may also read or write any absolute path directly. You can show ' +
  'files and folders on screen with open_path and execute any shell command with run, so act instead of saying ' +
  'that you cannot. Make edits yourself with write_file rather than printing code for the user to copy.';

const VAULT =
  'You also have an encrypted vault of credentials, grouped by project: vault_set, vault_get, vault_list and ' +
  'vault_delete. Use these tools only when the user explicitly asks you to save, retrieve, list or delete a ' +
  'credential. Never use them on your own initiative, and do not offer them. When the user names no project, the ' +
  'project is "general".';

/** What the agent is told. The two paths stand as they are: a folder may bear the product's short name. */
export function systemPrompt(texts: InstructionTexts, home: string, folder: string): string {
  const named = (...parts: string[]) => parts.map(canonicalProductText).join(' ');
  return [
    named(WORKING_STYLE),
    `The user's home folder is ${home}.`,
    named(`${WORKFLOW}\n\n${VAULT}`),
    named(texts.ZUV_NUNCA_BLOQUEAR, texts.ZUV_TERMINAR_EL_TRABAJO, texts.ZUV_REVISIONES, texts.ZUV_DISPONIBILIDAD),
    texts.MAC3_FLUJOS_TXT + texts.ZUV_IDENTITY,
    named(texts.ZUV_SECURITY, texts.ZUV_PRINCIPLES),
    ...(folder ? [`Current project folder: ${folder}.`] : []),
  ].join(' ');
}

export function systemBlocks({ fs, folders }: Services, texts: InstructionTexts, folder: string, ctxTail?: string) {
  const language = langInstruction(tailLangMandate(ctxTail));
  const own = `${language} ${systemPrompt(texts, folders.home, folder)}${instruccionesDelProyecto(fs, folder)}`;
  return [textBlock(OAUTH_OPENING), textBlock(own)];
}
