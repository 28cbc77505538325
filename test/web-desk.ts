import * as fs from 'node:fs';
import { vi } from 'vitest';
import { createDesk } from '../src/web/main/desk/index.ts';
import { randomToken } from '../src/web/main/gateway/sessions.ts';
import type { AuthBroker, Backups } from '../src/web/main/ports.ts';
import type { AuthAttempt } from '../src/web/records.ts';
import type { testContext } from './context.ts';

/** What a browser gets of a sign-in whose program has said nothing yet. */
export const attemptAtClaude: AuthAttempt = {
  id: 'one',
  provider: 'claude',
  kind: 'auth',
  title: 'Conectar claude',
  needsCode: true,
  url: '',
  code: '',
  pages: [],
};

/** What a browser gets in the desktop's place, over the world's data root. Every file there may be served. */
export function openDesk({ services, profile, shell, world }: ReturnType<typeof testContext>) {
  fs.mkdirSync(`${profile}/web`, { recursive: true, mode: 0o700 });
  fs.mkdirSync(world.root, { recursive: true });
  const auth = {
    state: vi.fn<AuthBroker['state']>(() => null),
    validate: vi.fn<AuthBroker['validate']>(),
    input: vi.fn<AuthBroker['input']>(async () => {}),
    cancel: vi.fn<AuthBroker['cancel']>(async () => {}),
    close: vi.fn(),
  } satisfies AuthBroker;
  const backups = {
    prepare: vi.fn<Backups['prepare']>(async () => randomToken()),
    has: vi.fn<Backups['has']>(() => true),
  } satisfies Pick<Backups, 'prepare' | 'has'>;
  const said: string[] = [];
  const desk = createDesk({
    services,
    profile,
    root: fs.realpathSync(world.root),
    resourceFor: (file) => `/resource/of ${file}`,
    menu: shell.menus.applicationMenu,
    auth,
    backups,
    show: (sentence) => void said.push(sentence),
  });
  return { desk, auth, backups, said };
}
