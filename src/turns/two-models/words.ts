// The words by which a user orders work from two models, or refuses one. All are for a text in lower case, and no
// pattern scans the same stretch from more than one start.

const anyOf = (list: string) => `(?:${list.split(', ').join('|')})`;
const whole = (list: string) => `\\b${anyOf(list)}\\b`;
const words = (list: string) => new RegExp(whole(list));

const BLANK = '[^\\S\\n]';

const ASK = 'use, usa, utiliza, utilices, emplea, consult, consulta, ask, pregunta';
const RUN = 'run, corre, ejecuta, haz';
const CLAUDE = 'claude, anthropic, opus, sonnet';
/** The names of ChatGPT. "gpt" with a hyphen is as likely the name of a file. */
const GPT = 'chatgpt, openai, gpt(?!-)';
const ANY_CLAUDE = `${CLAUDE}, fable`;
const ANY_GPT = `${GPT}, codex`;
const ANY_OPENAI = 'chatgpt, openai, gpt, codex';
const MODELS = 'models?, skills?';
const MODELOS = 'modelos?, skills?, habilidad, habilidades';
const ONLY = 'only, solo, sólo, solamente, únicamente';
const DONT = "don['‘’ʼ′]?t";
const NO = whole('no, nunca, never');

export const SENTENCE_ENDS = '.!?\n';
export const CLAUSE_ENDS = `${SENTENCE_ENDS},;:—–`;

export const NEGATED_ORDER = words(
  `no uses?, no utilices, ${DONT} use, do not use, avoid using, without using, sin usar`,
);
export const ORDER_VERB = words(`${ASK}, ${RUN}, do, with, con, using, pon`);
export const SENTENCE_VERB = words(`${ASK}, ${RUN}, do, with, con`);
export const STRONG_VERB = words(`${ASK}, pregúnta\\w*`);

export const COUNCIL = words('council, courtroom, consejo de modelos');
export const MODEL_NOUN = words(`${MODELS}, ${MODELOS}`);
/** Pairs of words that speak of several models: the first, and later in its sentence the second. */
export const SEVERAL_MODELS = [
  [words('both, several, multiple, two'), words(MODELS)],
  [words(MODELS), words('both, several, multiple, each other')],
  [words('ambos, ambas, varios, varias, dos'), words(MODELOS)],
] as const;

/** Alone in a message, "fable" and "codex" say too little: the one is a common word, the other also a tool. */
export const CLAUDE_NAME = words(CLAUDE);
export const GPT_NAME = words(GPT);
export const CLAUDE_TOKEN = words(ANY_CLAUDE);
export const GPT_TOKEN = words(ANY_GPT);
export const OPENAI_MENTION = words(ANY_OPENAI);

export const SKILL_NAMES = new RegExp(
  whole('(?:codex|claude)[- ]?(?:review|skill)s?, (?:skill|habilidad) (?:de )?(?:codex|claude)'),
  'g',
);

/** What follows a negation that includes: "not only", "no dudes en". */
const INCLUSIVE = anyOf(
  `${ONLY}, unicamente, just, hesitates?, hesite, dudes?, dudéis, dudeis, temas, worry, be afraid, tengas miedo`,
);
const NEGATION = whole(`no, sin, nada de, ni, evita\\w*, evít\\w*, nunca, never, ${DONT}, donot, avoid, without, not`);

/** Its groups: a negation, a name of Claude, an affirmative verb. Without any, a name of the GPT side. */
export const CLAUSE_WORDS = new RegExp(
  [
    `(${NEGATION}(?!${BLANK}+${INCLUSIVE}\\b))`,
    `(${whole(ANY_CLAUDE)})`,
    `(${whole(`${ASK}, ${RUN}, quiero, dame, give, pon`)})`,
    whole(ANY_GPT),
  ].join('|'),
  'g',
);

/** "ChatGPT no", or "ChatGPT? No, Claude only". After a mark a bare "no" may begin anything: "ChatGPT. No need to…". */
export const GPT_REJECTED = new RegExp(
  `${whole(ANY_OPENAI)}(?:${BLANK}+${NO}|` +
    `${BLANK}*[?!.,;:—–]+${BLANK}*${NO}[ \\t,]*${anyOf(`${ANY_CLAUDE}, ${ONLY}`)}\\b)`,
);

/** Words of a debate, in any letter case. The fragments take in every conjugation. */
export const DEBATE = new RegExp(
  `${whole('discuss, argue, critique, challenge, rebut, against each other, beat each other')}|discut|debat|contra|rebat|critic`,
  'i',
);
