// What the user has asked for: work, or words alone.
import { plain } from '../../plans/objective/letters.ts';

/** "Arréglalo", "¿me arreglas…?", "the page is broken". The patterns are for `plain` words. */
const WORK = new RegExp(
  [
    '(?<!gracias por )(?:arregl|actualiz|modific|cambi|cre|agreg|elimin|borr|renombr|implement|refactoriz|quit|solucion|instal|copi|guard|' +
      'ejecut|lanz|compil|despleg|desplieg|public|mejor|termin|configur)(?:ar|as?)(?:[mn]os|me)?(?:l[aeo]s?)?',
    '(?:anad|corrig|correg|sub|mov|muev)(?:ir|er|es?)(?:[mn]os|me)?(?:l[aeo]s?)?',
    'hazl[aeo]s?(?! (?:mas|menos|en))|haz que|commit|corre|pon (?:el|la|un|una)|(?:quiero|necesito) que|sigue|adelante',
    '(?<=^|[.,;:!\\n] ?|(?:please|and|then|to|can you|could you|i) )(?:fix|update|change|create|add|remove|delete|rename|' +
      'implement|refactor|run|test|build|deploy|push|install|move|do it|go on|continue|(?:want|need) (?:the|an?|you))',
    'arregl(?:es?|en|aras)|haz una? (?:web|pagina|app|funcion|script|programa)|pon(?:le|l[oa]) (?:en produccion|tests|pruebas)|write tests',
    'falla|no (?:funciona|pasa(?! nada)|carga|arranca|compila)n?|fails|broken|(?:doesn|isn|not) ?.?t? work(?:ing)?|tareas? del tablero',
    // Not one that is over, as in "¿has arreglado el error?"
    '(?<!\\b(?:era|fue|was) )(?:un|el|an?) error(?![^.,;!¿\\n]{0,100}\\?)',
  ]
    .map((words) => `\\b(?:${words})\\b`)
    .join('|'),
);
const WRITE =
  '(?:re)?(?:escrib|redact|traduc|respond|contest|resum|explic|cuenta|write|draft|translat|reply|answer|summar|explain|tell)';
/** "Más corto", "now in English": the same text in other words. */
const REWORD =
  '^\\W*(?:(?:ahora|y|ponl[ao]|hazl[ao]|un poco|mucho|now|make it|a bit|much) )*(?:(?:mas|menos|more|less) \\w+|shorter|longer|' +
  '(?:otra|another) (?:version|opcion|option)|(?:en|in) (?:ingles|frances|aleman|catalan|english|spanish|french|german))\\b';
const WORDS = new RegExp(
  `\\?|\\b(?:${WRITE}|(?:dile|decirle|ayudame|help me|simula|finge|pretend|aprender|learn)\\b)|${REWORD}`,
);
/** "Crea un lema", "make a song": whoever does it writes a text that may promise anything. */
const MAKE_TEXT = new RegExp(
  '\\b(?:crea|haz|prepara|dame|create|make|prepare|give)(?: ?me)? (?:[^\\s.,;:]+ ){1,4}?(?:correo|mensaje|sms|carta|nota|cartel|' +
    'eslogan|lema|frase|excusa|cancion|poema|cuento|respuesta|contestador|proposito|anuncio|e?-?mail|message|letter|note|sign|' +
    'slogan|tagline|sentence|excuse|song|poem|story|reply|resolution|ad|(?<=status )update)\\b',
  'g',
);
const STARTS_WRITING = new RegExp(`^\\W*${WRITE}`);
const REWORDS = new RegExp(REWORD);
/** A world of its own, in which files and buttons are only told of. */
const TALE = /\b(?:cuento|historia|dialogo|guion|novela|partida|story|dialogue)\b/;
/** Another text in which somebody may tell of work. */
const ACCOUNT = new RegExp(
  `\\b(?:cv|curriculum|mensaje|correo|informe|notas|message|e?-?mail|report|` +
    'notes|changelog|post|tuit|tweet|acta|historial de cambios|organigrama|(?:pr|pull request) description|' +
    'descripcion del? (?:pr|pull request))\\b',
);

/** "No lo publiques hasta que acabe la revisión". */
const PUTS_OFF = new RegExp(
  '\\b(?:no (?:l[aeo]s? )?(?:toques|publiques|despliegues|subas|borres|lances|hagas|cambies|envies|mandes|empieces|fusiones)|' +
    '(?:don.?t|do not) (?:touch|publish|deploy|push|delete|run|do|change|send|start|merge))\\b[^.!?\\n]{0,100}' +
    '\\b(?:hasta|antes|todavia|aun|until|before|yet)\\b',
);

/** Whether the user wants something to wait. An agent that says so must not be sent on with it. */
export const putsOff = (asked: string) => PUTS_OFF.test(plain(asked));

export const ordersWork = (asked: string) => WORK.test(plain(asked)) && !wantsText(asked);

/** What only a tool changes, whatever else the order names: "Crea el fichero notas.md", "Fix the message button". */
const OUTSIDE =
  /\b(?:ficheros?|archivos?|files?|boton(?:es)?|buttons?)\b|\w\.(?:[jt]sx?|json|md|txt|html?|css|py|csv|pdf|xlsx|docx)\b/;

/** Whether the reply may be a text in which somebody tells of work. */
export function wantsText(asked: string): boolean {
  const words = plain(asked);
  return (
    [STARTS_WRITING, REWORDS, TALE].some((text) => text.test(words)) || (ACCOUNT.test(words) && !OUTSIDE.test(words))
  );
}

/** An answer, or a text that the user will use. */
export function asksForWords(asked: string): boolean {
  const words = plain(asked).replace(MAKE_TEXT, 'write');
  return WORDS.test(words) && !WORK.test(words);
}
