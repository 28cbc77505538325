// Meta's program: whether it works, and its installation on first use.
import { join } from 'node:path';
import { cliPaths } from '../../../../accounts/main/cli-paths.ts';
import { attemptAsync, messageOf } from '../../../../base/answer.ts';
import { sha256Hex } from '../../../../base/main/hash.ts';
import { outputOf } from '../../../../base/main/output.ts';
import type { Services } from '../../../../base/main/services.ts';
import { PRIVATE_FOLDER } from '../../../../base/main/write.ts';
import { KiB, MiB } from '../../../../base/sizes.ts';
import { waits } from '../../../waits.ts';
import type { Processes } from '../../processes/index.ts';
import { buildMuseEnv } from './command.ts';

const CHECK_EVERY = 10 * 60_000;
/**
 * One failed check may be a passing trouble, such as a timeout; the second in a row makes the
 * program count as missing.
 */
const FAILURES_OF_A_BROKEN_ONE = 2;
const REDIRECTS_MAX = 5;
const FAILURE_LENGTH = 300;
const NOT_REVIEWED =
  'el instalador de Meta no ha superado la comprobación de autenticidad: hay que revisarlo antes de ejecutarlo';

export interface MuseProgram {
  bin(): string;
  metaInstalled(): boolean;
  /** Installs the program. Callers that overlap share one installation. */
  ensureMeta(): Promise<void>;
  installFailure(): string;
}

export function createMuseProgram(
  { clock, fs, https, endpoints }: Services,
  { spawn, killTree }: Pick<Processes, 'spawn' | 'killTree'>,
  onInstalled: () => void,
): MuseProgram {
  // Lies before any time the clock can give, so the first question about the program starts a
  // check.
  let _museVerificado = Number.NEGATIVE_INFINITY;
  let _museFallos = 0;
  let _museFalloInstalar = '';
  let _instalandoMuse: Promise<void> | undefined;

  const folder = () => join(cliPaths.RUNTIME_DIR, 'muse');
  const bin = () => join(folder(), 'bin', 'muse');
  const env = () => buildMuseEnv(cliPaths.CLAUDE_ENV, folder());

  async function museVersionOk(): Promise<boolean> {
    // A spawn that throws, or an output that rejects, ends as undefined and so as "does not work".
    // The process tree is killed in either outcome, because a program that hangs would outlive its
    // timeout.
    const answer = await attemptAsync(() => {
      const child = spawn(bin(), ['--version'], { env: env(), detached: true, stdio: 'ignore' });
      return outputOf(clock, child, { timeoutMs: waits.museVersion }).finally(() => killTree(child));
    });
    return answer?.code === 0;
  }

  function works(): void {
    _museFallos = 0;
    _museVerificado = clock.now();
  }

  /** Downloads the vendor's script. Every address on the way is HTTPS: the client refuses any other. */
  async function installerScript(): Promise<Buffer> {
    let url = `${endpoints.museInstaller}/install.sh`;
    // The first request is hop 0, so up to five redirects are followed with six requests; a sixth
    // redirect ends in the error below.
    for (let hops = 0; hops <= REDIRECTS_MAX; hops++) {
      const { status, headers, body } = await https({ url, timeoutMs: waits.museScript, maxBytes: 4 * MiB });
      if (status === 200) return body;
      if (status < 300 || status >= 400 || !headers.location) throw new Error(`HTTP ${status}`);
      // The location may be relative: `/v2` replaces the path and keeps the host of the address
      // just asked.
      url = new URL(String(headers.location), url).href;
    }
    throw new Error('too many redirects');
  }

  /** Runs the script, which goes to the shell as it was checked: there is no file that somebody could exchange. */
  async function runInstaller(script: Buffer): Promise<void> {
    const child = spawn('/bin/bash', ['-s'], {
      env: { ...env(), MUSE_INSTALL_DIR: join(folder(), 'bin'), MUSE_NO_MODIFY_PATH: '1' },
      detached: true,
      stdio: ['pipe', 'ignore', 'pipe'],
    });
    // Starts to collect before the script is fed in, so that nothing the shell says early is
    // missed.
    const ended = outputOf(clock, child, { max: 64 * KiB });
    child.stdin?.end(script);
    const { code, stderr } = await ended;
    // Keeps the end of stderr, where a script that stops on an error usually names it.
    const said = stderr.text.slice(-FAILURE_LENGTH);
    if (code !== 0) throw new Error(`Muse installer exited ${code}${said && `: ${said}`}`);
  }

  async function install(): Promise<void> {
    // A program already on the disk that passes the check is taken as it is. This is also how a
    // repaired one gets its failures reset, without a download and without `onInstalled`.
    if (fs.existsSync(bin()) && (await museVersionOk())) return works();
    fs.mkdirSync(join(folder(), 'bin'), { recursive: true, mode: PRIVATE_FOLDER });
    // Without a reviewed script there is nothing to download.
    if (!endpoints.museInstaller || endpoints.museInstallerDigests.length === 0) throw new Error(NOT_REVIEWED);
    const script = await installerScript();
    // The digest is taken over the same buffer that goes to the shell on the next line. Exchanging
    // the two steps would run a script nobody has compared.
    if (!endpoints.museInstallerDigests.includes(sha256Hex(script))) throw new Error(NOT_REVIEWED);
    await runInstaller(script);
    // An exit code of 0 from the installer is not enough: the program itself has to answer before
    // it counts as installed.
    if (!(await museVersionOk())) throw new Error('Muse Code no quedó instalado');
    works();
    onInstalled();
  }

  async function noteFailure(work: Promise<void>): Promise<void> {
    try {
      await work;
      _museFalloInstalar = '';
    } catch (failure) {
      _museFalloInstalar = messageOf(failure).slice(0, FAILURE_LENGTH);
      // Thrown on, so that whoever waits sees the failure; the shortened text stays for
      // `installFailure` until an installation succeeds.
      throw failure;
    }
  }

  return {
    bin,
    metaInstalled() {
      if (!fs.existsSync(bin())) return false;
      if (clock.now() - _museVerificado > CHECK_EVERY) {
        // Set before the check has ended, so that further questions meanwhile do not start
        // another. The present answer rests on earlier checks; this one only counts for later
        // questions.
        _museVerificado = clock.now();
        void museVersionOk().then((passed) => {
          _museFallos = passed ? 0 : _museFallos + 1;
        });
      }
      return _museFallos < FAILURES_OF_A_BROKEN_ONE;
    },
    ensureMeta() {
      // Cleared on failure as well as on success; a kept rejection would be handed to every later
      // caller, and no new attempt could start.
      _instalandoMuse ??= noteFailure(install()).finally(() => {
        _instalandoMuse = undefined;
      });
      return _instalandoMuse;
    },
    installFailure: () => _museFalloInstalar,
  };
}
