import { join } from 'node:path';
import { messageOf } from '../../../base/answer.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Services } from '../../../base/main/services.ts';
import { PRIVATE } from '../../../base/main/write.ts';

const OPENSSL = '/usr/bin/openssl';
const OPENSSL_MS = 20_000;
const DRAFT = 'tls-';
const NAME = ['-subj', '/CN=127.0.0.1', '-addext', 'subjectAltName=IP:127.0.0.1'];

/** Answers the certificate, as PEM, for the key. Neither stays in `folder`. */
export async function makeTls({ fs, clock, spawn }: Services, folder: string, key: string): Promise<string> {
  // A start that was killed has left its draft.
  for (const name of fs.readdirSync(folder)) {
    if (name.startsWith(DRAFT)) fs.rmSync(join(folder, name), { recursive: true, force: true });
  }
  const draft = fs.mkdtempSync(join(folder, DRAFT));
  const [keyFile, file] = [join(draft, 'k.pem'), join(draft, 'c.pem')];

  /** What went wrong; nothing when there is a certificate. */
  async function complaint(): Promise<string | undefined> {
    const args = ['req', '-x509', '-new', '-key', keyFile, '-out', file, '-days', '30', ...NAME];
    try {
      const child = spawn(OPENSSL, args, { env: {}, stdio: ['ignore', 'ignore', 'pipe'] });
      const { code, stderr } = await outputOf(clock, child, { timeoutMs: OPENSSL_MS });
      return code === 0 ? undefined : stderr.text;
    } catch (failure) {
      return messageOf(failure);
    }
  }

  try {
    fs.writeFileSync(keyFile, key, { mode: PRIVATE });
    const why = await complaint();
    if (why !== undefined) throw new Error(`could not create the local certificate: ${why.slice(0, 200)}`);
    return fs.readFileSync(file, 'utf8');
  } finally {
    fs.rmSync(draft, { recursive: true, force: true });
  }
}
