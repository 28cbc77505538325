// Phrases that make a number a capacity or a rate. They are matched on plain words joined by single spaces, where
// "#" stands for a number.
import {
  CAPACIDAD,
  FREQ_WORD,
  MONTH,
  NOT_A_SHARE,
  NOT_AFTER_COMO,
  PERIOD,
  PREP_ANTES,
  SHARE_UNIT,
  SHORT_UNIT,
  WEEKDAY,
} from './rate-words.ts';
import { lazy } from './word-class.ts';

const WORD = '[a-z]+';
const TOKEN = '(?:[a-z]+|#)';
const END = '(?= |$)';
const EACH = '(?:cada|each|every)';

const not = (words: string) => `(?!${words}${END})`;

/**
 * Tests whether a text begins with one of these phrases. Each has its own pattern: joined into one, they take several
 * times as long to compile.
 */
function beginsWith(phrases: string[]): { test(window: string): boolean } {
  const patterns = phrases.map((phrase) => new RegExp(`^(?:${phrase})${END}`));
  return { test: (window) => patterns.some((pattern) => pattern.test(window)) };
}

const CAPACIDAD_DETRAS = lazy(() => {
  // "Máximo 40 días" is a deadline.
  const noDeadline = '(?! # (?:dia|hora|semana|mes|ano|minuto|day|hour|week|month|year|minute|hrs|mins))';
  return beginsWith([
    '(?:en|de) (?:paralelo|simultaneo|simultanea)',
    'a la (?:vez|par)',
    'al mismo tiempo',
    'de golpe',
    'de una (?:sola )?vez',
    'in one go',
    `${EACH} (?:${TOKEN} )?(?:${WEEKDAY.source()}|weekdays?|weekends?|findes?)`,
    '(?:todos )?los (?:lunes|martes|miercoles|jueves|viernes|sabados|domingos|findes)',
    'on (?:mondays|tuesdays|wednesdays|thursdays|fridays|saturdays|sundays|weekdays|weekends)',
    'al? pie (?:de )?pagina',
    'at all times',
    'en (?:todo|cualquier) momento',
    'en hora punta',
    'under load',
    'de forma continua',
    'in flight',
    'at peak',
    'at any (?:given )?time',
    '(?:por|by) (?:defecto|default)',
    '(?:en|on|in) (?:la |the )?(?:primera |first )?(?:pagina|page|pantalla|screen|respuesta|response)',
    '(?:de|en) (?:forma|manera|modo) (?:concurrente|simultanea|simultaneo|paralela|paralelo)',
    `(?:como )?(?:maximo|maxima|max|maximum|minimo|minima|minimum)${noDeadline}`,
    `como ${not(NOT_AFTER_COMO.source())}${WORD}${noDeadline}`,
    'cuando mucho',
    'a lo sumo',
    'de tope',
    'tops',
    'in parallel',
    'at (?:once|most|a time|max|maximum|the most|the same time)',
    `(?:(?:por|per)(?: cada| each)?|each)(?: ${TOKEN}){0,2} ${SHARE_UNIT.source()}`,
  ]);
});

const RITMO = lazy(() => {
  const weekday = WEEKDAY.source();
  const frequency = `${FREQ_WORD.source()}s?`;
  return beginsWith([
    `(?:por|per|x)(?: ${not(EACH)}${WORD}){1,2} ${PERIOD.source()}`,
    `x ${PERIOD.source()}`,
    `(?:por|per|x) (?:weekdays?|workdays?|weekends?|findes?|fin(?:es)? de semana|${weekday})`,
    `(?:${EACH}|por|per|x) (?:# )?${SHORT_UNIT.source()}`,
    '(?:todos |todas )?(?:los|las) (?:fines de semana|findes)',
    `de ${weekday} a ${weekday}`,
    `(?:from )?${weekday} (?:a|to|through|hasta) ${weekday}`,
    `${weekday} ${weekday}`,
    '(?:in|en|durante) (?:the |las |los )?(?:mananas|tardes|noches|madrugadas|mornings|afternoons|evenings|nights)',
    '(?:at|on) (?:weekends|weekdays|workdays)',
    'en (?:dias laborables|horario laboral|horas? punta)',
    'entre semana|de media|en promedio|on average',
    'de (?:forma|manera|modo) (?:continua|continuada|constante|sostenida|ininterrumpida)',
    'continuously|constantly|constantemente|continuamente|sin parar|non ?stop|a?round the clock',
    'dia tras dia|day after day|semana tras semana',
    `(?:en|in) ${EACH} (?:${TOKEN} ){0,6}${WORD}`,
    `(?:${WORD} )?${EACH} ${not(`(?:${TOKEN} )?${frequency}`)}(?:${TOKEN} ){0,6}${WORD}`,
    `(?:por|per)(?: #)+ ${not(frequency)}${WORD}`,
    `(?:por|per) ${not(NOT_A_SHARE.source())}${WORD}`,
  ]);
});

const RITMO_ART = lazy(() => {
  const unit =
    'hora|dia|semana|mes|ano|minuto|segundo|jornada|trimestre|semestre|bimestre|quincena|turno|ciclo|sprint|iteracion|lote';
  // "El día 5" and "el mes de junio" are dates.
  const date = ` (?:#|del? (?:${MONTH.source()}|hoy|ayer|manana|anoche))`;
  return beginsWith([`(?:la|el) (?:${unit})${not(date)}`]);
});

/** Whether a capacity (of at most `capacityWords` words) or a rate begins at one of the first `starts` words. */
export function holdsCapacityOrRate(words: string[], starts: number, capacityWords: number): boolean {
  return words.slice(0, starts).some((word, at) => {
    const window = (size: number) => words.slice(at, at + size).join(' ');
    return (
      CAPACIDAD.has(word) ||
      CAPACIDAD_DETRAS().test(window(capacityWords)) ||
      RITMO().test(window(9)) ||
      (!PREP_ANTES.has(words[at - 1] ?? '') && RITMO_ART().test(window(4)))
    );
  });
}
