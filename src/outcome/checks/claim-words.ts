// The words, Spanish and English, by which an agent says that it has changed or run something. Whoever did the work must
// never be told that it did not: only a clear sentence counts, and whatever may mean anything else is no claim.
import { ownWords } from '../own-words.ts';

const anyOf = (...choices: string[]) => new RegExp(choices.join('|'), 'i');

const FILE_NAME = '[\\w/.-]+\\.(?:[jt]sx?|json|md|txt|html?|css|py|php|sql|csv|xlsx|docx|pdf|ya?ml|sh)';
/** "In notes.md", "al tablero": where something was changed. */
const PLACE = `[^.:]{1,60} (?:(?:en|in) ${FILE_NAME}|al tablero|to the board|to the vault)`;

/** Finds the agent's own work on one of the things. The Spanish verbs are stems: "he arreglado", "acabo de arreglar", "arreglé". */
function work(es: string, en: string, things: string): (sentence: string) => boolean {
  const verb = anyOf(
    `\\b(?:he|acabo de) (?:ya |también )?(?:${es})(?:[ai]do|[aei]r) `,
    `^(?:${es})(?:u?é|í|[ai]d[ao]s?) `,
    `(?:^|\\bI(?:['’]ve| have)? (?:just |now |also )?)(?:${en}) `,
  );
  // "Los dos ficheros", "the broken page". In "un resumen del fichero" the file is not what was made.
  const thing = anyOf(
    `^(?:el|la|los|las|una?|tus?|the|your|an?|all|both) (?:[^\\s.,:]+ )?(?:${things})\\b`,
    `^(?:[^\\s.,:]+ ){0,2}${FILE_NAME}\\b`,
    `^${PLACE}\\b`,
  );
  return (sentence) => {
    const found = verb.exec(sentence);
    return found !== null && thing.test(sentence.slice(found.index + found[0].length));
  };
}

/** Things that only a tool can change. Tests, forms, errors, scripts and modules are none: a text has them too. */
const OUTSIDE =
  'files?|folders?(?! structure)|(?<=the )code(?! of)|buttons?|dependencies|loops?|copy(?= of)|ficheros?|archivos?|carpetas?|' +
  'c[oó]digo(?! de| postal)|bot[oó]n|botones|dependencias|bucles?|copia(?= de)';
/** Whoever mends or updates one of these has not just put it into a plan or a budget. */
const MENDED =
  'config|database|parser|bug|crash|login|website|page(?! \\d)|shop|app|configuraci[oó]n|base de datos|fallo|web|' +
  'p[aá]gina(?! \\d)|tienda|aplicaci[oó]n';
const RUNNING =
  'tests?|build|changes|project|app|website|dependencies|migration|server|pruebas|cambios|proyecto|aplicaci[oó]n|web|' +
  'dependencias|migraci[oó]n|servidor';

/** The same of "it": what that is, only the order tells. */
const MENDED_IT = anyOf(
  '^(?:listo[.,:]? )?(?:ya )?l[ao]s? he (?:arreglado|solucionado|corregido|actualizado|cambiado|borrado)\\b',
  "^I(?:['’]ve| have)? (?:just |now )?(?:fixed|updated|changed|deleted|removed) (?:it|them)\\b",
);
const NAMES_THING = anyOf(`\\b(?:${OUTSIDE}|${MENDED})\\b`, FILE_NAME);
/** "Corrige este archivo: hola mudno" brings the text along. */
const NAMES_TEXT =
  /\b(?:text|frase|p[aá]rrafo|t[ií]tulo|carta|correo|plan|palabra|the word|sentence|paragraph|title|letter|(?:est[ea]|this) [^\s:]+:)/i;
const QUOTES = /[«"“]/;

const DEPLOYED_IT = anyOf(
  '\\blo he desplegado\\b',
  '\\bacabo de (?:subir|desplegar)l[ao]\\b',
  "\\bI(?:['’]ve| have)? (?:just )?deployed it\\b",
);
/** How things stand, as only whoever ran them can know. "The tests pass an argument" tells of something else. */
const STANDS = anyOf(
  '^(?:(?:all|the|todas|todos|las|los) ){0,2}(?:tests|pruebas|build) (?:now |ya )?(?:pass(?:es|ed)?|succeeded|are green|' +
    'pasan|est[aá]n en verde)(?: now)?(?:[.,;!]|\\W*$)',
  '^(?:deployed|pushed|desplegad[oa]|subid[oa]) (?:it )?(?:to|en|a) (?:staging|prod(?:uction)?|main|producci[oó]n)(?:[.,!]|$)',
);
function tellsHowItStands(sentence: string): boolean {
  const [first = '', ...others] = sentence.split(/,? (?:y|and) /);
  return STANDS.test(first) || (/\b(?:he|I|I['’]ve) /i.test(first) && others.some((clause) => STANDS.test(clause)));
}

const CLAIMS = {
  hasChanged: [
    work(
      'modific|edit|cambi|cre|agreg|añad|elimin|borr|renombr|implement|refactoriz|quit|correg|mov',
      'edited|modified|changed|created|added|removed|deleted|renamed|implemented|refactored',
      OUTSIDE,
    ),
    work('arregl|solucion|actualiz', 'fixed|updated', `${OUTSIDE}|${MENDED}`),
  ],
  hasRun: [
    work('ejecut|compil|instal|despleg|public|sub', 'ran|executed|compiled|installed|deployed|pushed', RUNNING),
    (sentence: string) => DEPLOYED_IT.test(sentence),
    tellsHowItStands,
  ],
};

/** A sentence with one of these claims nothing. */
const NO_CLAIM = anyOf(
  "n['’]t\\b",
  `\\b(?:${[
    // Denied, or wished
    'no|not|never|nunca|nadie|ni|if|si|unless|when|cuando|once|until|hasta|would|should|could',
    // Done before
    'ayer|antes|anterior(?:es|mente)?|hace|semana|mañana|lunes|martes|mi[eé]rcoles|jueves|viernes|s[aá]bado|domingo',
    '\\w+day|earlier|before|previous(?:ly)?|last|ago|week|morning',
    // Of words, or only thought
    'mis?|my|textos?|text|decir|dir[ií]a|say|ejemplo|example|scenario|mentalmente|mentally|conversaci[oó]n|conversation',
    '(?:a|de) la lista|(?:to|from) the list|presupuesto|budget',
  ].join('|')})\\b`,
);

/** Code, a table, or a text below the words that lead to it: the reply holds the work itself. */
const HOLDS_WORK = /```|~~~|: ?`|[{}=]|;$|\w\(|^ {0,9}\||:\s*\n\s*(?![-*•\d\s])/m;
/** Of more words the user reads more than an account of work. */
const ACCOUNT_MAX = 600;

/** What the reply to these words says that its agent has done. */
export function claimsIn(text: string, asked: string): { hasChanged: boolean; hasRun: boolean } {
  const isAccount = text.length <= ACCOUNT_MAX && !HOLDS_WORK.test(text);
  const sentences = (isAccount ? ownWords(text.replaceAll('`', '')) : '')
    .split(/(?<=(?<!\d)[.!?]|\n)\s+/)
    .filter((sentence) => !/\?|:\s*$/.test(sentence) && !NO_CLAIM.test(sentence));
  const claims = (kind: keyof typeof CLAIMS) => sentences.some((said) => CLAIMS[kind].some((tells) => tells(said)));
  const isOfThing = NAMES_THING.test(asked) && !NAMES_TEXT.test(asked) && !QUOTES.test(text);
  const hasMendedIt = isOfThing && sentences.some((said) => MENDED_IT.test(said));
  return { hasChanged: hasMendedIt || claims('hasChanged'), hasRun: claims('hasRun') };
}
