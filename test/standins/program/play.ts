/*
 * Plays a scenario as one process: it writes a program's output step by step, records what a test
 * may look for, and settles the exit code. `play` opens the turn, if there is one, and `playAll`
 * awaits one step after another. `playStep` handles what any command can do and hands the rest to
 * `playInTurn`. Steps may hold steps, so these functions call each other, sharing `lastSaid` and
 * `exitCode`.
 */
import { DEFAULT_USAGE, type Refusal, type Step, type TurnStep } from '../scenario.ts';
import type { State } from '../state.ts';
import type { Job } from './job.ts';
import { flood, NONSENSE, pause, runShell, startGrandchild, waitAt } from './mischief.ts';
import { jsonLines, STDERR, STDOUT, write } from './output.ts';

const USUAL_LIMIT_MS = 2 * 3_600_000;
/** An exit code beyond this one tells of a signal. */
const SIGNALLED = 128;
const BETWEEN_HALVES: Step[] = [{ do: 'delay', ms: 50 }];

const print = (data: string | Buffer) => write(STDOUT, data);

function filledIn(refusal: Refusal): Required<Refusal> {
  // Without a time of its own, a limit ends 7,200,000 ms, or two hours, after this step is played.
  if (refusal.do === 'limit') return { do: 'limit', resetsAt: refusal.resetsAt ?? Date.now() + USUAL_LIMIT_MS };
  return refusal.do === 'apiError' ? { ...refusal, status: refusal.status ?? 0 } : refusal;
}

/** Plays the steps, then the usual ending unless they held one, and answers the exit code. */
export async function play(job: Job, prompt: string, scenario: Step[], state: State): Promise<number> {
  const grandchildren: number[] = [];
  // A turn needs its usage before the first step plays, so the scenario's top level is searched
  // ahead; a `usage` nested in a `repeat` changes nothing.
  const usage = scenario.find((step) => step.do === 'usage') ?? DEFAULT_USAGE;
  const turn = job.command === 'turn' ? job.open(usage) : undefined;
  let lastSaid = '';
  // While this is undefined, the usual ending is still due. Steps behind the one that sets it play
  // on, and a later one can replace the code.
  let exitCode: number | undefined;

  function finish(text = lastSaid): number {
    if (job.command !== 'turn') return job.perform();
    if (turn) print(turn.finish(text));
    state.record({ answeredAt: performance.timeOrigin + performance.now() });
    return 0;
  }

  async function printInHalves(text: string, meanwhile = BETWEEN_HALVES): Promise<void> {
    const bytes = Buffer.from(text);
    // Cuts after the first byte of the first non-ASCII character: "Olé" is 4f 6c c3 a9, so index 2
    // becomes 3 and a9 comes later. Pure ASCII gives -1 + 1 = 0 and goes out whole, without
    // `meanwhile`.
    const insideCharacter = bytes.findIndex((byte) => byte >= 0x80) + 1;
    print(bytes.subarray(0, insideCharacter));
    if (insideCharacter > 0) await playAll(meanwhile);
    print(bytes.subarray(insideCharacter));
  }

  async function playInTurn(step: TurnStep): Promise<void> {
    if (!turn) throw new Error(`Only a turn can play "${step.do}".`);
    switch (step.do) {
      case 'say':
        lastSaid = step.text;
        return print(turn.say(step.text));
      case 'think':
        return print(turn.think(step.text));
      case 'usage':
      case 'blockPrompt':
        return;
      case 'outputLimit':
      case 'hookFeedback':
        if (!turn.sendOn) throw new Error(`This program knows no "${step.do}".`);
        return print(turn.sendOn(step.do === 'hookFeedback' ? step.text : undefined));
      case 'splitCharacter':
        // The ending is printed right here, so a code must stand, or `finish` would print a second
        // one.
        exitCode = 0;
        await printInHalves(turn.say(step.text), step.meanwhile);
        return printInHalves(turn.finish(step.text), step.meanwhile);
      case 'cut': {
        const event = turn.say('The stream ends inside this event.');
        print(event.slice(0, event.lastIndexOf('inside')));
        return process.exit(step.code ?? 1);
      }
      case 'flood':
        return flood(step, turn);
      case 'quota':
        return print(turn.quota(step));
      case 'limit':
      case 'lostSession':
      case 'flagged':
      case 'apiError':
        exitCode = 1;
        return print(turn.refuse(filledIn(step)));
      default: {
        const call = turn.act(step);
        // Listens only while the inner steps play: an exit with 143 then prints `cut`, an exit
        // with 1 does not. `write` is synchronous, as an exit handler requires.
        const tellCut = (code: number) => code > SIGNALLED && call.cut && print(call.cut);
        print(call.start);
        process.on('exit', tellCut);
        await playAll(step.meanwhile ?? []);
        process.off('exit', tellCut);
        return print(call.end);
      }
    }
  }

  function playStep(step: Step): unknown {
    switch (step.do) {
      case 'finish':
        exitCode = finish(step.text);
        return;
      case 'event':
        return print(jsonLines(step.event));
      case 'stdout':
        return print(step.text);
      case 'stderr':
        return write(STDERR, step.text);
      case 'nonsense':
        return print(NONSENSE);
      case 'delay':
        return pause(step.ms);
      case 'gate':
        return waitAt(step.name, state, () => state.isOpen(step.name));
      case 'hang':
        return waitAt('hang', state, () => false);
      case 'ask':
        // `playAgent` keeps its answer under the run's `startedAt`, which is this same
        // `timeOrigin`.
        return waitAt('ask', state, () => state.kept(`for-${performance.timeOrigin}`) !== undefined).then(() =>
          playAll(state.kept(`for-${performance.timeOrigin}`) ?? []),
        );
      case 'repeat':
        return playAll(Array.from({ length: step.times }, () => step.steps).flat());
      case 'shell':
        return runShell(step.command);
      case 'ignoreTerm':
      case 'failToStart':
        return;
      case 'grandchild':
        return startGrandchild(step, state).then((pid) => {
          grandchildren.push(pid);
          state.record({ grandchildren });
        });
      case 'exit':
        return process.exit(step.code);
      case 'kill':
        // With `ignoreTerm` in the scenario, a SIGTERM is merely counted and the next step plays.
        return process.kill(process.pid, step.signal);
      default:
        return playInTurn(step);
    }
  }

  async function playAll(steps: Step[]): Promise<void> {
    for (const step of steps) await playStep(step);
  }

  const block = scenario.find((step) => step.do === 'blockPrompt');
  // A program without `block` begins its turn as usual, and the step then does nothing.
  if (block && turn?.block) {
    print(turn.block(prompt, block.reason));
    return 0;
  }
  if (turn) print(turn.begin(prompt));
  else if (job.command !== 'turn' && job.opening) print(job.opening);
  await playAll(scenario);
  return exitCode ?? finish();
}
