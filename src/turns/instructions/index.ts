// Every character here is sent, and paid for, on every turn. A changed one also makes every saved Codex thread
// unusable for resuming, so nothing that varies from turn to turn belongs here.

import { canonicalProductText } from '../../ui/product-text.ts';
import { otherModels, quotedPath, SERVER_CONSULT_SCRIPT } from './consulting.ts';
import { cardDone, finishTheWork, longTasks, neverBlockedByProcess, reviews } from './finishing.ts';
import { honesty } from './honesty.ts';
import { administratorDirective, flowCitations, noAdministrator, onTheMac, throughTheConnector } from './machine.ts';
import { managerRole } from './manager.ts';
import { boardSection, manualHead } from './manual.ts';
import { building, requestedShape, wording } from './principles.ts';
import { identity, privateInternals, shortAnswers, wholeHomeFolder } from './voice.ts';

export { consultScriptOf } from './consulting.ts';

export interface InstructionOptions {
  modes: { ZUV_LOCAL: boolean; ZUV_ENGINE_RELAY: boolean };
  /** The application runs on macOS, and its agents with it. */
  isMac: boolean;
  /** The path of the consult script, from `consultScriptOf`. Only the local Mac mode uses it. */
  consultScript: string;
  /** The product's website; empty when this installation names none. */
  website: string;
  /** The page of the accounts service, from `accountsPageOf`. */
  accountsPage: string;
}

/**
 * What agents are told. Each named text stands as written: a road that puts one into a prompt of its own passes it
 * through `canonicalProductText` first, except `ZUV_MINIMAL`, `MAC3_FLUJOS_TXT` and `ZUV_IDENTITY`.
 */
export interface InstructionTexts {
  /** The system string of every turn that is not the manager's. */
  ZUV_CLI_SYSTEM: string;
  /** The same, with `ZUV_MANAGER` in the place of `ZUV_TAREAS_LARGAS`. */
  ZUV_MANAGER_SYSTEM: string;
  ZUV_MINIMAL: string;
  ZUV_NUNCA_BLOQUEAR: string;
  ZUV_TERMINAR_EL_TRABAJO: string;
  ZUV_REVISIONES: string;
  ZUV_DISPONIBILIDAD: string;
  ZUV_TARJETA_HECHA: string;
  ZUV_TAREAS_LARGAS: string;
  ZUV_MANAGER: string;
  ZUV_HONESTY: string;
  /** Ends with a blank in the local Mac mode, and is empty in the others. */
  MAC3_FLUJOS_TXT: string;
  /** The manual of the directives. */
  ZUV_CONTROL: string;
  /** The middle of the manual in the local Mac mode. */
  MAC3_LOCAL_TXT: string;
  /** The middle of the manual on the Linux engine. */
  MAC_CONECTOR_TXT: string;
  ZUV_IDENTITY: string;
  ZUV_SECURITY: string;
  ZUV_PONYTAIL: string;
  ZUV_CAVEMAN: string;
  ZUV_FORMATO: string;
  /** The three above in one. */
  ZUV_PRINCIPLES: string;
  /** The rule about the home folder, which is in neither system string. */
  ZUV_TCC: string;
  /** The consult script's path, quoted for a shell, in the local Mac mode; empty in the others. */
  MAC3_CONSULTA: string;
}

type NamedTexts = Omit<InstructionTexts, 'ZUV_CLI_SYSTEM' | 'ZUV_MANAGER_SYSTEM'>;

function namedTexts({ modes, isMac, consultScript, website, accountsPage }: InstructionOptions): NamedTexts {
  const MAC3_CONSULTA = modes.ZUV_LOCAL ? quotedPath(consultScript) : '';
  const MAC3_LOCAL_TXT = onTheMac();
  const MAC_CONECTOR_TXT = throughTheConnector();
  const isEngine = modes.ZUV_LOCAL || modes.ZUV_ENGINE_RELAY;
  const engineSection = modes.ZUV_LOCAL ? MAC3_LOCAL_TXT : MAC_CONECTOR_TXT;
  const ownSection = isMac ? administratorDirective() : noAdministrator();
  const principles = { ZUV_PONYTAIL: building(), ZUV_CAVEMAN: wording(), ZUV_FORMATO: requestedShape() };
  return {
    ZUV_MINIMAL: shortAnswers(),
    ZUV_NUNCA_BLOQUEAR: neverBlockedByProcess(),
    ZUV_TERMINAR_EL_TRABAJO: finishTheWork(),
    ZUV_REVISIONES: reviews(),
    ZUV_DISPONIBILIDAD: otherModels(MAC3_CONSULTA || SERVER_CONSULT_SCRIPT, accountsPage),
    ZUV_TARJETA_HECHA: cardDone(),
    ZUV_TAREAS_LARGAS: longTasks(),
    ZUV_MANAGER: managerRole(),
    ZUV_HONESTY: honesty(),
    MAC3_FLUJOS_TXT: modes.ZUV_LOCAL ? flowCitations() : '',
    ZUV_CONTROL: `${manualHead(isMac || isEngine)} ${isEngine ? engineSection : ownSection} ${boardSection(isEngine)}`,
    MAC3_LOCAL_TXT,
    MAC_CONECTOR_TXT,
    ZUV_IDENTITY: identity(),
    ZUV_SECURITY: privateInternals(website),
    ...principles,
    ZUV_PRINCIPLES: Object.values(principles).join(' '),
    ZUV_TCC: wholeHomeFolder(isMac),
    MAC3_CONSULTA,
  };
}

function systemString(texts: NamedTexts, role: string): string {
  return [
    texts.ZUV_MINIMAL,
    ...[
      texts.ZUV_NUNCA_BLOQUEAR,
      texts.ZUV_TERMINAR_EL_TRABAJO,
      texts.ZUV_REVISIONES,
      texts.ZUV_DISPONIBILIDAD,
      texts.ZUV_TARJETA_HECHA,
      role,
      texts.ZUV_HONESTY,
    ].map(canonicalProductText),
    texts.MAC3_FLUJOS_TXT + canonicalProductText(texts.ZUV_CONTROL),
    texts.ZUV_IDENTITY,
    canonicalProductText(texts.ZUV_SECURITY),
    canonicalProductText(texts.ZUV_PRINCIPLES),
  ].join(' ');
}

export function instructionTexts(options: InstructionOptions): InstructionTexts {
  const texts = namedTexts(options);
  return {
    ...texts,
    ZUV_CLI_SYSTEM: systemString(texts, texts.ZUV_TAREAS_LARGAS),
    ZUV_MANAGER_SYSTEM: systemString(texts, texts.ZUV_MANAGER),
  };
}
