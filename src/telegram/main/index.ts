// The phone's way to the manager, by the one bot that the service for sharing runs for everybody.
import type { Answer } from '../../base/answer.ts';
import { APP_NAME } from '../../base/product.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { missingShareSetting, shareServiceName } from '../../sharing/main/index.ts';
import type { TelegramState } from '../channels.ts';
import { waits } from '../waits.ts';
import { createInstallation } from './installation.ts';
import { registerOutbox } from './outbox.ts';
import type { TelegramPorts } from './ports.ts';
import { createRelay } from './relay.ts';
import { createReplies } from './replies.ts';
import { createSettings } from './settings.ts';
import { createStores } from './stores.ts';
import { createUpdates } from './updates.ts';

const BOT_MISSING = 'Falta la variable de entorno ZUV_TELEGRAM_BOT: la dirección https del bot de Telegram.';

/** Answers the page where a setting is missing. Nothing is planned, asked or made. */
function registerNothing({ registry }: MainContext, missing: string): void {
  const refusal = { ok: false, error: 'not_set_up' } as const;
  // Comes from no stored configuration: `enabled` is false here even where `telegram.json` says
  // true, and `missing` carries the sentence that tells the user why.
  const state: TelegramState = {
    enabled: false,
    elsewhere: false,
    missing,
    apiKey: '',
    allowed: [],
    bot: '',
    listo: false,
  };
  registry.handle('tg:get', () => ({ ...refusal, ...state, botName: APP_NAME }));
  registry.handle('tg:set', () => ({ ...refusal, ...state }));
  // "off" is neither permanent nor ambiguous, so the reply stays in the outbox. `sent` repeats the
  // count that came in: a retry from chunk 2 is answered with 2, and no accepted chunk is lost
  // from the count.
  registry.handle('tg:send', ({ fromChunk }) => ({ ok: false, error: 'off', sent: fromChunk }));
  registry.handle('tg:resolve', () => refusal);
  // These two answer true because false would mean a failed save.
  registry.handleSync('tg:renderer-ready', () => true);
  registry.handleSync('tg:ack', () => true);
}

/** Starts the bridge. To be called once the data root is known. */
export function register(context: MainContext, ports: TelegramPorts): void {
  const { registry, services, shell } = context;
  const stores = createStores(context);
  // Must come before the check below: `registerNothing` leaves out the `tg:out-` channels, and the
  // page needs its outbox even while a setting is missing.
  registerOutbox(context, stores);
  // One sentence at a time: the bot's address is named only once no setting for sharing is
  // missing.
  const missing = missingShareSetting(services) || (services.endpoints.telegramBot ? '' : BOT_MISSING);
  if (missing) {
    registerNothing(context, missing);
    return;
  }

  const { configuration } = stores;
  const installation = createInstallation(context);
  // One relay for all three users below, since it holds the published key, the last proof and the
  // fault between calls.
  const relay = createRelay(ports, shareServiceName(services));
  const updates = createUpdates(context, configuration, installation, relay);
  const { tgGet, tgSet } = createSettings(configuration, installation, relay, updates, services.endpoints.telegramBot);
  const { tgSend } = createReplies(configuration, installation, relay);

  registry.handle('tg:get', () => ({ ...tgGet(), botName: APP_NAME }));
  registry.handle('tg:set', tgSet);
  registry.handle('tg:send', tgSend);
  // Needs no device proof, unlike a poll or an acknowledgement. Refusals pass through as they
  // come, because "already_delivered" settles the send too.
  registry.handle('tg:resolve', (request) => relay.ask('resolve', request, waits.relayQuestion) as Promise<Answer>);
  registry.handleSync('tg:renderer-ready', updates.pageIsReady);
  registry.handleSync('tg:ack', updates.tgAck);
  shell.lifecycle.beforeQuit(updates.tgStop);
}
