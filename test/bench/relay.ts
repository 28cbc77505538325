// What the web server's user waits for that a window's user does not: the engine's line, its file explorer, and the pages
// that a message cites.
import { spawnSync } from 'node:child_process';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { systemClock } from '../../src/base/clock.ts';
import { randomHex } from '../../src/base/ids.ts';
import { type Fields, recordOf } from '../../src/base/json.ts';
import type { ChatMessage } from '../../src/conversations/records.ts';
import { PYTHON } from '../../src/relay/main/files/python.ts';
import { createFiles } from '../../src/relay/main/index.ts';
import type { TurnRequest } from '../../src/turns/records.ts';
import { MODELS, openTurns } from '../agent-work.ts';
import { eventually } from '../attach.ts';
import { openChat } from '../chat.ts';
import { testServices } from '../context.ts';
import type { MainProcess } from '../driver/process.ts';
import { put } from '../files.ts';
import { applicationOf, type Kit } from '../kit.ts';
import { pointAtRoot } from '../profile.ts';
import { connectTo, engineEnv, TOKEN } from '../relay.ts';
import { historyOf } from '../turns.ts';
import { createWorld, type World } from '../world.ts';
import { sideBySide, timed } from './bare.ts';
import { type Figure, measure, median } from './figures.ts';
import { inWindow, type Running, whileStarted } from './window.ts';

const TURNS = 15;
/** For the last CLI to end, and for what it leaves to do. */
const BETWEEN_TURNS = 200;
/**
 * Sender and listeners share this count: `tellTime` sends exactly so many, with 10 ms between
 * them, and both waits end only when exactly as many have been heard. One run takes at least 3
 * seconds.
 */
const EVENTS = 300;
const ENTRIES = 5000;
const OPERATIONS = 15;
const PAGE_SIZE = 8_000_000;
const PARAGRAPH = '<p>Revisar la lista de clientes, y <b>después</b> avisar a Ana &amp; Luis.</p>';

const SHORT_CHAT = historyOf('Sigue');
/** Of 8 MB. */
const longChat = () => historyOf(...Array.from({ length: 4001 }, (_, at) => `${at} ${PARAGRAPH.repeat(25)}`));

/**
 * Each list is reduced to its own median, so the two are not compared pair by pair and need not be
 * equally long.
 */
const besideBare = (name: string, ours: number[], bareName: string, bare: number[], aim: number): Figure => ({
  name,
  unit: 'ms',
  value: median(ours),
  yardstick: { name: bareName, value: median(bare) },
  aim,
});

/** The same in all processes of this computer. */
const now = () => performance.timeOrigin + performance.now();

/**
 * New ids on each call make every turn the first of its own conversation, so no turn goes on in
 * the session of an earlier one.
 */
const requestOf = (messages: ChatMessage[]) =>
  ({ reqId: randomHex(6), convId: randomHex(6), model: MODELS.claude, messages }) satisfies TurnRequest;

/** From the moment when a turn was asked for, which is over by now. */
function timeToStart({ claude }: World, asked: number): number {
  const run = claude.runs('turn').findLast(({ args }) => args.includes(MODELS.claude));
  // The newest run may still be that of an earlier turn. With a turn asked for at 1000 and a run
  // started at 900, the result would be -100 ms, which would pull the median down unnoticed.
  if (!run || run.startedAt < asked) throw new Error('The turn has started no CLI.');
  return run.startedAt - asked;
}

async function turnFromPage({ page, world }: Running): Promise<number> {
  const asked = await page.evaluate(async (request) => {
    // Taken inside the page and just before the call, so that Playwright's own way into the page
    // is not counted.
    const asked = performance.timeOrigin + performance.now();
    const answer = await window.api.requestTurn(request);
    if (!answer.ok) throw new Error(answer.error);
    window.api.turnStored(request.reqId);
    return asked;
  }, requestOf(SHORT_CHAT));
  await pause(BETWEEN_TURNS);
  return timeToStart(world, asked);
}

/** Tells the page what time it is, as agents tell of their progress. */
const tellTime = ({ main }: Pick<MainProcess, 'main'>) =>
  main(async ({ context }, times) => {
    for (let tokens = 0; tokens < times; tokens++) {
      const summary = String(performance.timeOrigin + performance.now());
      // The id `clock` sets these events apart from the progress of real turns, which both
      // listeners leave out. The time travels as text in `summary`, and the listener turns it back
      // into a number.
      context.sendToPage('chat:progress', { reqId: 'clock', summary, tokens });
      await new Promise((passed) => setTimeout(passed, 10));
    }
  }, EVENTS);

async function agesInPage({ page, main }: Running): Promise<number[]> {
  // A handle keeps pointing at the living array, which the listener goes on filling. A plain
  // `evaluate` would bring back a copy, still empty. The listener must also be in place before
  // `tellTime` starts, or the first events would be missed and the count never reached.
  const ages = await page.evaluateHandle(() => {
    const ages: number[] = [];
    window.api.onProgress(({ reqId, summary }) => {
      if (reqId === 'clock') ages.push(performance.timeOrigin + performance.now() - Number(summary));
    });
    return ages;
  });
  await tellTime({ main });
  return eventually('the events', async () => {
    const heard = await ages.jsonValue();
    return heard.length === EVENTS ? heard : undefined;
  });
}

/** A web server that only measures. */
async function speakTo(socketPath: string) {
  // Who waits for an answer, by the id of the frame that asked. Frames without a known id, such as
  // events, find nobody here and pass by.
  const waiting = new Map<unknown, (frame: Fields) => void>();
  const ages: number[] = [];

  function hear(frame: Fields): void {
    // `args` may be a list or a single value: wrapping and flattening gives the first argument in
    // both cases, so `[{ reqId }]` and `{ reqId }` end up the same.
    const { reqId, summary } = recordOf([frame.args].flat()[0]);
    if (reqId === 'clock') ages.push(now() - Number(summary));
    waiting.get(frame.id)?.(frame);
    waiting.delete(frame.id);
  }

  // Each attempt opens a line of its own and says hello. If that line closes before a frame has
  // come, the result is undefined and the next attempt connects anew, which covers the time until
  // the engine listens.
  const line = await eventually('the engine', async () => {
    const line = connectTo(socketPath, hear);
    line.say({ t: 'hello', token: TOKEN });
    await eventually('the hello', () => line.frames.length > 0 || line.state.isClosed);
    return line.state.isClosed ? undefined : line;
  });

  // The frame comes ready as text, so that a caller can keep its serialization out of the measured
  // time, and `id` must be the one inside it. Registering after the write is early enough: no
  // answer can be heard before this function has returned to the event loop.
  function ask(id: string, frame: string): Promise<Fields> {
    line.socket.write(`${frame}\n`);
    return new Promise((answer) => waiting.set(id, answer));
  }

  return {
    ages,
    close: () => void line.socket.destroy(),
    ping: (id = randomHex(6)) => ask(id, JSON.stringify({ t: 'ping', id })),
    async turn(id: string, frame: string): Promise<void> {
      const { ok, value, error } = await ask(id, frame);
      // There are two places to fail: the frame itself, and the turn's own answer within `value`.
      // `{ ok: true, value: { ok: false, error: 'x' } }` also throws, with `x`.
      if (!ok || !recordOf(value).ok) throw new Error(String(error ?? recordOf(value).error));
      line.say({ t: 'ack', id });
    },
  };
}

type WebServer = Awaited<ReturnType<typeof speakTo>>;

/**
 * Pings go out one at a time, 10 ms after the last answer, until the work is over. The first goes
 * out in any case, because `isOver` cannot change before the loop first gives way.
 */
async function longestPing({ ping }: WebServer, work: Promise<unknown>): Promise<number> {
  let isOver = false;
  // The flag is set on failure too, so the loop ends either way, and awaiting `over` then passes
  // the failure on.
  const over = work.finally(() => {
    isOver = true;
  });
  let longest = 0;
  while (!isOver) {
    longest = Math.max(longest, await timed(ping));
    await pause(10);
  }
  await over;
  return longest;
}

/**
 * The frame is built before the clock starts, so making 8 MB of JSON does not count. The same text
 * is parsed afterwards, which gives a yardstick of exactly the same size.
 */
async function turnFromWeb(web: WebServer, world: World, messages: ChatMessage[]) {
  const id = randomHex(6);
  const frame = JSON.stringify({ t: 'invoke', id, ch: 'chat:send', args: [requestOf(messages)] });
  const asked = now();
  // `web.turn` writes its frame while the arguments are evaluated, so the first ping follows it on
  // the same socket and also waits until the engine has taken in the whole frame.
  const ping = await longestPing(web, web.turn(id, frame));
  await pause(BETWEEN_TURNS);
  return { time: timeToStart(world, asked), ping, parse: await timed(async () => JSON.parse(frame)) };
}

/** Both applications run at once, so that both meet the same machine. */
async function benchLine(desktop: Running, engine: MainProcess, world: World, web: WebServer): Promise<Figure[]> {
  const none = (): number[] => [];
  const taken = { page: none(), web: none(), long: none(), ping: none(), parse: none() };
  const long = longChat();
  // The first turns also prepare the agents.
  await turnFromPage(desktop);
  await turnFromWeb(web, world, SHORT_CHAT);
  // The three kinds of turn alternate, so that a slow spell of the machine touches all of them and
  // not just one list.
  for (let turn = 0; turn < TURNS; turn++) {
    taken.page.push(await turnFromPage(desktop));
    taken.web.push((await turnFromWeb(web, world, SHORT_CHAT)).time);
    const { time, ping, parse } = await turnFromWeb(web, world, long);
    taken.long.push(time);
    taken.ping.push(ping);
    taken.parse.push(parse);
  }
  const inPage = await agesInPage(desktop);
  await tellTime(engine);
  // The ages gather from the moment of connecting, so this count holds only if `tellTime` is run
  // once on the engine for each line.
  await eventually('the events', () => web.ages.length === EVENTS);

  // What is left of a long turn without the usual price of a short one: with a short median of 120
  // ms, a long turn of 200 ms adds 80. Single values may be negative.
  const added = taken.long.map((time) => time - median(taken.web));
  return [
    besideBare('turn asked for, until its CLI runs', taken.web, 'from the desktop', taken.page, 1.2),
    besideBare('  added by a chat of 8 MB', added, 'one JSON.parse', taken.parse, 5),
    besideBare('  longest ping meanwhile', taken.ping, 'one JSON.parse', taken.parse, 2.5),
    besideBare('age of an event that arrives', web.ages, 'in the desktop', inPage, 2),
  ];
}

async function benchEngine(kit: Kit): Promise<Figure[]> {
  const world = createWorld(kit);
  pointAtRoot(world);
  world.claude.signIn();
  const env = engineEnv(world);
  const besideDesktop = (desktop: Running) =>
    whileStarted(kit, world, env, async (engine) => {
      const web = await speakTo(String(env.ZUV_ENGINE_SOCKET));
      return benchLine(desktop, engine, world, web).finally(web.close);
    });
  return inWindow(kit, { uno: [null] }, [], besideDesktop, ({ claude }) => claude.always('reply'));
}

async function benchFiles(kit: Kit): Promise<Figure[]> {
  const world = createWorld(kit);
  const { root } = world;
  const folder = join(root, 'Web', 'muchos');
  const names = Array.from({ length: ENTRIES }, (_, at) => `Informe número ${at}.txt`);
  put(root, { '.zuv/mark': '', 'Web/nota.txt': 'Hola' });
  put(folder, Object.fromEntries(names.map((name) => [name, 'Hola'])));
  const services = testServices(world, { clock: systemClock });
  services.folders.application = applicationOf(kit);
  const files = createFiles({ services, profile: world.profile });
  async function ask(op: string, p: string, more = {}): Promise<Fields> {
    const request = { root, op, p, ...more };
    // An operation takes two steps: what `filesEnHilo` returns is handed to `pon` with the same
    // request, and only the answer of `pon` counts. The measured time covers both.
    const answer = await files.pon(request, await files.filesEnHilo(request));
    if (!answer.ok) throw new Error(answer.error);
    return answer;
  }
  const list = () => ask('list', 'Web/muchos');
  try {
    // Listings are asked for until one says that no sizes are being worked out any more. Otherwise
    // the first measured ones would share the machine with that work.
    await eventually('the sizes', async () => (await list()).tamCalculando === false);
    const listings = await sideBySide(OPERATIONS, list, async () => {
      for (const name of fs.readdirSync(folder)) fs.lstatSync(join(folder, name));
    });
    // Each write hands in the `ver` that the read or the write before it returned, so saves have
    // to run one after another.
    let { ver } = await ask('read', 'Web/nota.txt');
    const save = async () => {
      ({ ver } = await ask('write', 'Web/nota.txt', { ver, b64: 'QWRpw7Nz' }));
    };
    const saves = await sideBySide(OPERATIONS, save, async () => {
      for (let start = 0; start < 2; start++) spawnSync(PYTHON, ['-I', '-S', '-c', 'import ctypes'], { env: {} });
    });
    return [
      besideBare(`listing ${ENTRIES} entries`, listings.ours, 'readdir and lstat', listings.bare, 2),
      besideBare('saving a small file', saves.ours, 'two starts of python3', saves.bare, 1.5),
    ];
  } finally {
    files.end();
  }
}

/**
 * `ref` is what a message cites: `[nota: nota 7]` names the item made with `at` 7. The numbers
 * start at 0 and have no gaps.
 */
const noteOf = (at: number, html: string) => ({
  id: `i${at}`,
  ref: `nota ${at}`,
  titulo: `Nota ${at}`,
  html,
  color: '',
});

const nodeOf = (at: number, html: string) => ({ id: `n${at}`, tipo: 'paso', titulo: `Paso ${at}`, html, x: at, y: 0 });

function flowOf(at: number, html: string) {
  const nodos = Array.from({ length: 300 }, (_, node) => nodeOf(node, html));
  return { id: `f${at}`, ref: `flujo ${at}`, titulo: `Flujo ${at}`, nodos, enlaces: [] };
}

/**
 * One sample item tells how many fit into `PAGE_SIZE`. A paragraph has 79 bytes, so a note of 2000
 * takes some 158 kB, and 8,000,000 bytes hold 50 of them. The count must stay at 8 or more, since
 * the messages cite items 0 to 7.
 */
const listOf = (make: (at: number, html: string) => object, paragraphs: number) => {
  const html = PARAGRAPH.repeat(paragraphs);
  const count = Math.floor(PAGE_SIZE / Buffer.byteLength(JSON.stringify(make(1000, html))));
  return Array.from({ length: count }, (_, at) => make(at, html));
};

/**
 * A function, so that these lists of about 8 MB each are built only when the bench runs. In
 * `said`, `$&` stands for the digit matched, which gives `[nota: nota 0][nota: nota 1]` and so on
 * up to 7.
 */
const shapes = () => [
  { name: 'one of many notes', page: 'notas', items: listOf(noteOf, 1), said: '[notas: nota 7]' },
  {
    name: 'eight long notes',
    page: 'notas',
    items: listOf(noteOf, 2000),
    said: '01234567'.replace(/./g, '[nota: nota $&]'),
  },
  {
    name: 'eight long flows',
    page: 'flujos',
    items: listOf(flowOf, 30),
    said: '01234567'.replace(/./g, '[flujo flujo $&]'),
  },
];

/** What a message costs the main loop when it cites a note or a flow: its page's file is read and checked whole. */
async function benchCitations(kit: Kit): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const { name, page, items, said } of shapes()) {
    const world = createWorld(kit);
    const { channels } = await openTurns(world);
    const text = JSON.stringify({ rev: 1, datos: { [page]: items } });
    put(world.root, { [`.zuv/paginas/${page}.json`]: text });
    const [ours, bare]: [number[], number[]] = [[], []];
    for (let turn = 0; turn < TURNS; turn++) {
      // A new chat for each turn, so that the history never grows and each citation is met in a
      // first message.
      const chat = openChat(channels, { model: 'claude-opus-5', cwd: world.root });
      const { standstill } = await measure(async () => {
        const answer = await chat.say(said);
        if (!answer.ok) throw new Error(answer.error);
      });
      ours.push(standstill);
      await pause(30);
      bare.push(await timed(async () => JSON.parse(text)));
    }
    const yardstick = { name: 'one JSON.parse', value: median(bare) };
    // A file of few long texts is parsed in no time: most of its time goes into decoding it.
    const aim = page === 'notas' ? 2.5 : undefined;
    figures.push({ name: `standstill, ${name}`, unit: 'ms', value: median(ours), yardstick, aim });
  }
  return figures;
}

/**
 * The parts run one after another, so that none of them loads the machine while another is
 * measured.
 */
export async function benchRelay(kit: Kit): Promise<Figure[]> {
  return [...(await benchEngine(kit)), ...(await benchFiles(kit)), ...(await benchCitations(kit))];
}
