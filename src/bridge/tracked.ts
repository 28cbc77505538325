import type { Invokes } from './channels.ts';

const channels = (...names: (keyof Invokes)[]): ReadonlySet<string> => new Set(names);

// The passes that exchange shared chats, skills and credentials are not among them, nor are replies to the phones. They
// come by themselves, try again by themselves, and take minutes while the service between people is silent.

/** The calls for which a browser gesture waits, and which fail it when one answers `ok` false. */
export const TRACKED_WRITES = channels(
  'vault:share',
  'vault:unshare',
  'vault:set',
  'vault:delete',
  'conv:upsert',
  'conv:upsert-sync',
  'conv:delete',
  'conv:delete-sync',
  'conv:delete-folder',
  'conv:save-meta',
  'chat:reply-stored',
  'share:create',
  'share:add',
  'share:revoke',
  'share:skill-send',
  'prompt:save',
  'skill:setOrigin',
  'skill:delete',
  'skill:setCategory',
  'skill:create',
  'skills:install',
  'loops:save',
  'link:projects',
  'ws:purge',
  'attach:save',
  'attach:from-path',
  'attach:delete',
  'import:assets',
  'auth:login',
  'auth:logout',
  'auth:gemini-set-key',
  'auth:grok-set-key',
  'auth:grok-logout',
  'auth:codex-logout',
  'auth:codex-login-cancel',
  'claude:tokenSet',
  'claude:tokenForget',
  'subscriptions:set-enabled',
  'subscriptions:set-key',
  'tg:set',
  'tg:resolve',
);

/** The calls for which a browser gesture waits, too, but which fail it only when one is rejected. */
export const TRACKED_READS = channels(
  'import:run',
  'cursor:import',
  'skills:pack',
  'skill:read',
  'prompt:read',
  'vault:surface',
  'vault:shares',
  'conv:get',
  'conv:newest',
  'conv:load',
  'ws:resolve',
  'fs:exists',
  'file:read-buffer',
  'clip:read',
  'clip:files',
  'clip:image',
  'attach:dataurl',
);
