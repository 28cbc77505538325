// The ChatGPT sign-in, which is the file that the Codex CLI writes into the application's own Codex home.
import type { ChildProcess } from 'node:child_process';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { firstText } from '../../../base/json.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Environment } from '../../../base/main/services.ts';
import { PRIVATE_FOLDER } from '../../../base/main/write.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { notInstalled } from '../../missing-programs.ts';
import type { SignInStatus } from '../../records.ts';
import { waits } from '../../waits.ts';
import { codexHome } from '../cli-homes.ts';
import { cliPaths } from '../cli-paths.ts';
import type { StageListener } from '../ports.ts';
import { codexAuthFile, codexAuthStampIn, readCodexAuth } from './codex-auth-file.ts';
import type { SignInPorts } from './ports.ts';
import { removeSecret } from './remove.ts';

const OPENING = 'Opening your browser to sign in to ChatGPT…';
const CANCELLED = 'Sign-in cancelled — you can retry whenever you want.';

export interface CodexSignIn {
  /** Whether ChatGPT is signed in, and as whom. Needs no CLI and never throws. */
  codexAuthInfo(): SignInStatus;
  /** Whether the file holds a sign-in, even one that the vendor has ended. */
  codexAuthFileOk(): boolean;
  /** A mark of the file. Two different ones mean that it was rewritten. */
  codexAuthStamp(): string;
  /** A number that grows with every sign-in and sign-out: a run can tell whether the sign-in is still its own. */
  codexAuthGen(): number;
  /** Signs in. A second caller joins the first: two would race for one callback port. Rejects with a sentence. */
  codexLogin(onStage?: StageListener): Promise<void>;
  cancelCodexLogin(): void;
  /** Signs out. False when the file is still there. Never rejects. */
  codexLogout(): Promise<boolean>;
  /** Notes that the vendor has ended the session: signed out until a later run is served. Tells the page, once. */
  markCodexSignedOut(): void;
  /** Follows a run on the user's sign-in. It ends with whether the vendor served it. */
  followCodex(run: Promise<boolean>): void;
  /** How many of these runs go on. */
  codexAtWork(): number;
  /** Notes that the file has been written or removed. */
  noteCodexChange(): void;
}

export function createCodexSignIn(
  { services: { fs, clock }, profile }: MainContext,
  ports: Pick<SignInPorts, 'clis'>,
  { codexEnv, onLost, onFound }: { codexEnv(): Environment; onLost(): void; onFound(): void },
): CodexSignIn {
  const home = codexHome(profile);
  /** The mark of the file that the vendor refused. A run that renews the session writes another. */
  let refusedStamp: string | undefined;
  let codexAuthGen = 0;
  let atWork = 0;
  let codexLoginInflight: Promise<void> | undefined;
  let codexLoginProc: ChildProcess | undefined;
  let codexLoginCancelled = false;

  const codexAuthFileOk = () => readCodexAuth(fs, home) !== undefined;
  const codexAuthStamp = () => codexAuthStampIn(fs, home);
  const codexSessionBad = () => refusedStamp === codexAuthStamp();
  const start = (verb: string) => ports.clis.spawn(cliPaths.CODEX_BIN, [verb], { env: codexEnv(), stdio: 'ignore' });

  function noteCodexChange(): void {
    refusedStamp = undefined;
    codexAuthGen++;
  }

  async function signInThroughBrowser(onStage?: StageListener): Promise<void> {
    codexLoginCancelled = false;
    await ports.clis.ensureCodex(onStage).catch((failure: unknown) => {
      throw new Error(notInstalled('codex', failure));
    });
    if (codexLoginCancelled) throw new Error(CANCELLED);
    attempt(() => fs.mkdirSync(home, { recursive: true, mode: PRIVATE_FOLDER }));
    onStage?.(OPENING);
    // The file of a revoked session is still there, and must not count as a success.
    const stampBefore = codexAuthStamp();
    codexLoginProc = start('login');
    const { code } = await outputOf(clock, codexLoginProc);
    if (code === 0 || (codexAuthFileOk() && codexAuthStamp() !== stampBefore)) return noteCodexChange();
    throw new Error(codexLoginCancelled ? CANCELLED : `Sign-in was not completed (codex exited ${code}).`);
  }

  return {
    codexAuthInfo() {
      const auth = codexSessionBad() ? undefined : readCodexAuth(fs, home);
      return { loggedIn: auth !== undefined, email: firstText(auth?.claims.email, auth?.vendorClaims.email) };
    },
    codexAuthFileOk,
    codexAuthStamp,
    codexAuthGen: () => codexAuthGen,
    codexLogin(onStage) {
      // Whoever joins is told of the installation, too, if it still runs.
      if (codexLoginInflight) void ports.clis.ensureCodex(onStage).catch(() => onStage?.(''));
      codexLoginInflight ??= signInThroughBrowser(onStage).finally(() => {
        codexLoginInflight = undefined;
        codexLoginProc = undefined;
      });
      return codexLoginInflight;
    },
    cancelCodexLogin() {
      codexLoginCancelled = true;
      if (codexLoginProc) ports.clis.segadoInmediato(codexLoginProc);
    },
    async codexLogout() {
      await attemptAsync(() => outputOf(clock, start('logout'), { timeoutMs: waits.signOut }));
      const { ok } = removeSecret(fs, codexAuthFile(home));
      if (ok) noteCodexChange();
      return ok;
    },
    markCodexSignedOut() {
      if (codexSessionBad()) return;
      refusedStamp = codexAuthStamp();
      onLost();
    },
    async followCodex(run) {
      const refused = codexSessionBad() ? refusedStamp : undefined;
      atWork++;
      const isServed = await attemptAsync(() => run);
      atWork--;
      // One that began before the refusal says nothing of it. One that was served may have renewed the file.
      if (!isServed || refused === undefined || refused !== refusedStamp) return;
      refusedStamp = undefined;
      onFound();
    },
    codexAtWork: () => atWork,
    noteCodexChange,
  };
}
