// Whether a task that goes on in the background was started to stay, such as a server: nobody waits for its end.

const NO_NAME = [
  'the|a|an|el|la|un|against|for|with|then|and|to|of|on|at|in|from|via|test|tests|testing|build|check|checks|e2e',
  'integration|unit|smoke|load|prueba|pruebas|contra|para|con|y|de|en',
].join('|');
const PLACE = '[\\w.:/-]+';

const NAMED = [
  '(?:start|run|launch|serve|keep|arranca|levanta|inicia)\\s+(?:(?:the|el|la|a|un)\\s+)?',
  `(?:(?!(?:${NO_NAME})\\s)[a-z][\\w.-]*\\s+){0,3}(?:server|servidor|preview|watcher)`,
  `(?:\\s+(?:on|at|en)\\s+(?:(?:port|puerto) )?${PLACE})?`,
].join('');

const COMMANDS = [
  `(?:uvicorn|gunicorn|hypercorn) ${PLACE}`,
  'flask run',
  'rails s(?:erver)?',
  `php -S ${PLACE}`,
  '(?:npm|pnpm|yarn|bun)(?: run)? (?:dev|start|serve|preview)',
  'npx (?:vite|serve|http-server)',
  'vite',
  `nodemon ${PLACE}`,
  'python3? -m http\\.server(?: \\d+)?',
  `tail -f ${PLACE}`,
]
  .join('|')
  .replaceAll(' ', '\\s+');

/** Finds options. What begins like one is none's value: a row of flags with two readings each would take seconds. */
const OPTIONS = `(?:\\s+-[\\w-]+(?:(?:=| (?!-\\S))${PLACE})?)*`;
const BEHIND = '(?:\\s+(?:in (?:the )?background|\\(background\\)|en segundo plano))?';

const SERVICE = new RegExp(
  `^\\s*(?:${NAMED}|(?:(?:run|start|launch)\\s+)?(?:${COMMANDS}))${OPTIONS}${BEHIND}\\s*$`,
  'i',
);

export const isService = (description: string): boolean => SERVICE.test(description);
