// A question to the Grok CLI outside any turn. In its agent mode it speaks JSON-RPC, one message a line.
import type { ChildProcess } from 'node:child_process';
import type { Fields } from '../../../../../base/json.ts';
import { KiB, MiB } from '../../../../../base/sizes.ts';
import { createTail } from '../../../../../base/tail.ts';
import { waits } from '../../../../waits.ts';
import { createEventReader } from '../../../event-lines.ts';
import type { GrokBinary, GrokHome, GrokLaunch, GrokPorts } from '../parts.ts';
import { createStart } from '../run/start.ts';
import { grokFailureMessage } from '../wording.ts';

/**
 * Bounds stdout and stderr together, and is also the limit given to the event reader.
 */
const OUTPUT_MAX = 2 * MiB;
const DIAGNOSTIC_MAX = 16 * KiB;

/**
 * Offers neither files nor a terminal, in keeping with `hear`, which refuses every request that
 * the CLI makes.
 */
const INTRODUCTION = {
  protocolVersion: 1,
  clientCapabilities: { fs: { readTextFile: false, writeTextFile: false }, terminal: false },
  _meta: {
    startupHints: { nonInteractive: true, skipGitStatus: true, skipProjectLayout: true },
    clientType: 'zuv',
    clientVersion: '1',
  },
};
const UNSUPPORTED = { code: -32601, message: 'Unsupported by ZUV background client' };

export function createAcp(ports: GrokPorts, home: GrokHome, binary: GrokBinary) {
  const { processes, services } = ports;
  const { clock } = services;
  const { startLaunch } = createStart(ports, home, binary);

  // Asks the process tree to stop, and kills again after a wait in case something ignored the
  // first signal.
  function end(child: ChildProcess): void {
    child.stdin?.end();
    processes.killTree(child, 'SIGTERM');
    clock.after(waits.grokKill, () => processes.killTree(child));
  }

  // Holds two exchanges: `initialize` as id 1, and on its answer the method itself as id 2, whose
  // answer is the result. A promise settles once, so whatever comes after that, such as the close
  // of the ended child, changes nothing.
  function converse(child: ChildProcess, method: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const said = createTail(DIAGNOSTIC_MAX);
      let size = 0;
      let awaited = 0;

      const send = (message: object) => child.stdin?.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);

      function ask(id: number, asked: string, params: object): void {
        awaited = id;
        send({ id, method: asked, params });
      }

      function hear(message: Fields): void {
        const { id, error, result } = message;
        // Checked before the id is compared, because the CLI numbers its own requests and may use
        // the awaited number too. A notification has no id and is passed over.
        const isRequest = id !== undefined && message.method !== undefined;
        if (isRequest) send({ id, error: UNSUPPORTED });
        else if (id !== awaited) return;
        else if (error) reject(new Error(grokFailureMessage(message)));
        else if (id === 1) ask(2, `_${method}`, {});
        else resolve(result ?? message);
      }

      function count(chunk: Buffer): void {
        size += chunk.length;
        if (size > OUTPUT_MAX) reject(new Error('Grok ACP output exceeded the safe limit'));
      }

      child.stdout?.on('data', count).on('data', createEventReader(OUTPUT_MAX, hear).push);
      child.stderr?.on('data', count).on('data', (chunk) => said.add(String(chunk)));
      const cancel = clock.after(waits.grokUsage, () => reject(new Error(`Grok ${method} timed out`)));
      // Even an orderly exit is a failure if no answer came before it. `close` follows the end of
      // the output streams, so the tail of stderr is complete by then.
      child.on('error', reject).on('close', (code) => {
        cancel();
        const ending = code === null ? 'without an exit code' : code;
        reject(new Error(grokFailureMessage({ message: said.text }, `Grok exited ${ending}`)));
      });
      // Sent last, when every listener is in place.
      ask(1, 'initialize', INTRODUCTION);
    });
  }

  /** The answer to an extension method of the CLI. The child is always ended. */
  return async function _acpExt(method: string, launch: GrokLaunch): Promise<unknown> {
    const child = startLaunch(launch, 'ACP spawn', ['agent', 'stdio']);
    return converse(child, method).finally(() => end(child));
  };
}
