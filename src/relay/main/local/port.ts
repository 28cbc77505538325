// The port of the web server on this computer. It is kept, because what the page stores belongs to its address.
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { codeOf, messageOf } from '../../../base/answer.ts';
import { pause } from '../../../base/clock.ts';
import { isMissing, readHeadStrict } from '../../../base/main/read.ts';
import type { Services } from '../../../base/main/services.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { APP_NAME } from '../../../base/product.ts';
import { waits } from '../../waits.ts';
import type { Places } from './places.ts';

const LOOKS_MAX = 20;

/** Answers the port that was free, or rejects. */
async function listenOnce(port: number): Promise<number> {
  const server = createServer().listen(port, '127.0.0.1');
  await once(server, 'listening');
  const { port: given } = server.address() as AddressInfo;
  server.close();
  await once(server, 'close');
  return given;
}

const portBusy = (port: number) =>
  listenOnce(port).then(
    () => false,
    () => true,
  );

function recorded(fs: Services['fs'], file: string): string | undefined {
  try {
    return readHeadStrict(fs, file, 64).trim();
  } catch (failure) {
    if (isMissing(failure)) return undefined;
    throw new Error(`no se puede leer ${file}: ${codeOf(failure) ?? messageOf(failure)}`);
  }
}

/** The port for the web server, always the same one. `freeOrphans` ends an earlier server, which may still hold it. */
export async function stablePort(
  { fs, clock }: Services,
  { port: file, seeded }: Places,
  freeOrphans: () => Promise<void>,
): Promise<number> {
  const record = recorded(fs, file);
  const port = /^\d+$/.test(record ?? '') ? Number(record) : 0;
  const isValid = port > 1024 && port < 65536;
  if (!isValid && (record !== undefined || fs.existsSync(seeded))) {
    throw new Error(
      `el registro del puerto local (${file}) falta o no es válido en un perfil ya creado: no se cambia el origen`,
    );
  }
  await freeOrphans();
  if (!isValid) {
    const free = await listenOnce(0);
    writeFileWhole(fs, file, String(free), PRIVATE);
    return free;
  }
  for (let looks = 0; await portBusy(port); looks++) {
    if (looks === LOOKS_MAX)
      throw new Error(`el puerto local ${port} lo está usando otro programa: ciérralo y vuelve a abrir ${APP_NAME}`);
    await pause(clock, waits.localLook);
  }
  return port;
}
