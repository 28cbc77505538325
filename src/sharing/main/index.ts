/*
 * Offers the share service to the page: each handler turns one request of the page into one
 * `shareCall` on the route of nearly the same name, and the answer goes back as it came. Two
 * differ: `share:service` is answered here without asking anybody, and `share:get` holds back a
 * chat that the page already has.
 */
import type { Answer } from '../../base/answer.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { ShareService } from '../../vault/main/ports.ts';
import type { SharedChat } from '../channels.ts';
import { standOf } from '../stand.ts';
import { missingShareSetting, shareServiceName } from './client.ts';

export { createShareService, missingShareSetting, shareServiceName } from './client.ts';

/**
 * More than the 8 MiB that `shareCall` allows when no limit is given.
 */
const SKILL_INBOX_MAX = 32 * MiB;

export function register({ registry, services }: MainContext, { shareCall, account }: ShareService): void {
  // Works without any settings, since the page learns from `missing` what the user has to set.
  registry.handle('share:service', () => ({
    name: shareServiceName(services),
    missing: missingShareSetting(services),
    email: account?.email ?? '',
    home: services.folders.home,
  }));

  /** Whoever asked reads the answer through `received.ts`. */
  const ask = async <Data>(route: string, request?: object, maxBytes?: number) =>
    (await shareCall(`/share/${route}`, request, maxBytes)) as Answer<Data>;
  // Fields are taken by name, so nothing else that the page may pass goes out.
  registry.handle('share:create', ({ email, title, messages, ctx, opId }) =>
    ask('create', { email, title, messages, ctx, opId }),
  );
  registry.handle('share:put', ({ shareId, title, messages, baseRev, ctx }) =>
    ask('put', { shareId, title, messages, baseRev, ctx }),
  );
  registry.handle('share:get', async ({ shareId, known }) => {
    const answer = await ask<SharedChat>('get', { shareId });
    // The service is asked in any case; what is spared is handing the page messages that it has.
    return answer.ok && standOf(answer) === known ? { ok: true, unchanged: true } : answer;
  });
  registry.handle('share:inbox', () => ask('inbox'));
  registry.handle('share:ack', ({ shareId }) => ask('ack', { shareId }));
  registry.handle('share:add', ({ shareId, email }) => ask('add', { shareId, email }));
  registry.handle('share:revoke', ({ shareId }) => ask('revoke', { shareId }));
  registry.handle('share:skill-send', ({ email, name, files, opId }) =>
    ask('skill-send', { email, name, files, opId }),
  );
  registry.handle('share:skill-inbox', () => ask('skill-inbox', {}, SKILL_INBOX_MAX));
  registry.handle('share:skill-ack', ({ id }) => ask('skill-ack', { id }));
}
