// The accounts service: its client, its settings, the leases of its credentials, and the page's channels to it.
export { registerServiceChannels } from './channels.ts';
export { createServiceClient, type ServiceClient } from './client.ts';
export { normalizeCredential } from './credential.ts';
export { validateApiKey } from './key.ts';
export { createLeases, type Leases, type LeasesPorts } from './leases.ts';
export {
  createServiceSettings,
  type KeyMirror,
  type ServiceSettings,
  type SubscriptionsState,
} from './settings.ts';
